/**
 * A position and a size as plain numbers, without a unit.
 */
export type Rect = { x: number; y: number; width: number; height: number };
