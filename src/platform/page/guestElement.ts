/*
 * Exports a function that takes a Link and returns nothing.
 */
import type { Link } from '../link.ts';

export function installGuestElement(_link: Link) {}
