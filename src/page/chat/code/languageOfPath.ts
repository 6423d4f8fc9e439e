/** Names of the highlighter's languages for endings that it doesn't know by themselves. */
const LANGUAGE_BY_ENDING = new Map(
  Object.entries({
    cc: 'cpp',
    env: 'bash',
    gitignore: 'text',
    h: 'c',
    hpp: 'cpp',
    htm: 'html',
  }),
);

/** What the file's code is highlighted as. A name without an ending can be one itself, such as "Dockerfile". */
export function languageOfPath(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase();
  if (name.endsWith('.blade.php')) return 'blade';
  const ending = name.slice(name.lastIndexOf('.') + 1);
  return LANGUAGE_BY_ENDING.get(ending) ?? (ending || 'text');
}
