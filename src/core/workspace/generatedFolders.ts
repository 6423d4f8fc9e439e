/** What tools build, download or keep for the next time. Nobody looks for their own files in there. */
export const GENERATED_FOLDERS: readonly string[] = [
  'node_modules',
  'dist',
  'build',
  'coverage',
  '.next',
  '.cache',
];
