/** 500 KB of TypeScript. */
export const largeFile = Array.from(
  { length: 1820 },
  (_, index) => `/** The ${index}th of many. */
export function harbour${index}(ships: Ship[], { limit = ${index} }: Options): string[] {
  const names = ships.filter(ship => ship.length < limit).map(({ name }) => name);
  if (names.length === 0) throw new Error(\`No room in harbour \${limit}.\`);
  return names;
}

`,
).join('');
