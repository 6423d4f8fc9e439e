/*
 * Turns a few tables of folder names into lint rules that keep imports between the source folders
 * running one way. Three lists of zones are derived from the tables: between the top folders,
 * between the layers inside a large folder, and for files that lie beside such layers. A zone's
 * target is where imports are checked, and its from is what may not be imported there. The
 * exported configuration gives these zones to the import rule, fewer of them for tests than for
 * the application's own sources.
 */
import prettier from 'eslint-config-prettier';
import importX from 'eslint-plugin-import-x';
import reactHooks from 'eslint-plugin-react-hooks';
import tseslint from 'typescript-eslint';

// Who may import whom, besides itself. Imports point one way; what is not listed is refused.
const mayImport = {
  protocol: [],
  core: ['protocol'],
  platform: ['protocol'],
  bridge: ['protocol'],
  page: ['protocol'],
  // A program of its own beside the application. It must leave out the same files and write the same rows.
  search: ['protocol', 'core'],
  main: ['protocol', 'core', 'platform'],
};
/** The same inside the large ones: each folder may import those that stand before it. */
const layers = {
  'src/core': [
    'storage',
    'service',
    'accounts',
    'mcp',
    'tools',
    'workspace',
    'library',
    'plugins',
    'browser',
    'settings',
    'chat',
  ],
  'src/core/storage': ['files', 'settings', 'credentials', 'conversations'],
  'src/core/tools': ['consent', 'search', 'files', 'shell', 'calls'],
  'src/core/workspace': ['files', 'git', 'search', 'terminals'],
  'src/core/chat': ['conversations', 'runs', 'sideChats'],
  'src/platform': ['line', 'system', 'updates', 'browser', 'window', 'guests', 'inPage', 'inGuest'],
  'src/protocol': ['values', 'workspace', 'conversation', 'settings', 'browser', 'bridge'],
  'src/page': ['keyboard', 'kit', 'rows', 'state', 'chat', 'workbench', 'settings', 'plugins', 'app'],
  'src/page/kit': ['react', 'storage', 'text', 'requests', 'scrolling', 'controls', 'overlays'],
  'src/page/state': ['data', 'store', 'messages', 'runs', 'workbench', 'app'],
};
/** What stands beside the rooms and joins them. All else there is for all of them. */
const joinsRooms = { 'src/platform': ['index', 'application'] };
/**
 * These keys are also the list of what can be refused. A folder under src without an entry gets no
 * zone of its own, and the zones of the others don't refuse it either, so a new folder needs an
 * entry even if it may import nothing.
 */
const folders = Object.keys(mayImport);

/**
 * Each zone holds the complement of a row in the table. For core, which may import protocol, it
 * refuses platform, bridge, page, search and main. In the last two zones the paths in except are
 * relative to from, so inPage reaches itself and line, but not inGuest.
 */
const betweenFolders = [
  ...folders.map(folder => ({
    target: `./src/${folder}`,
    from: folders
      .filter(other => other !== folder && !mayImport[folder].includes(other))
      .map(other => `./src/${other}`),
    message: `src/${folder} may import ${mayImport[folder].map(name => `src/${name}`).join(', ') || 'nothing else of ours'}.`,
  })),
  // The scripts that run inside pages are built apart from the rest of the window layer.
  {
    target: './src/main',
    from: ['./src/platform/inPage', './src/platform/inGuest'],
    message: 'These scripts run in a page; the main process reaches them through src/platform.',
  },
  ...['inPage', 'inGuest'].map(name => ({
    target: `./src/platform/${name}`,
    from: './src/platform',
    except: [name, 'line'],
    message: 'These scripts run in a page, and share only src/platform/line with the main process.',
  })),
];
/**
 * A layer is refused whatever stands after it. In src/core/tools, search may not import files,
 * shell or calls, and its message names only consent. The last layer is cut off because nothing
 * follows it; the first has nothing before it, so its message says "itself".
 */
const betweenLayers = Object.entries(layers).flatMap(([top, names]) =>
  names.slice(0, -1).map((name, place) => ({
    target: `./${top}/${name}`,
    from: names.slice(place + 1).map(later => `./${top}/${later}`),
    message: `${top}/${name} may import only ${names.slice(0, place).join(', ') || 'itself'}.`,
  })),
);
/**
 * A star doesn't cross a slash, so these targets match what lies directly in the folder and not
 * what is inside its layers. For src/platform the pattern becomes !(index|application).ts, which
 * lets those two import the layers. Files directly in src/core and src/page get no such zone.
 */
const besideRooms = Object.entries(layers)
  .filter(([top]) => !['src/core', 'src/page'].includes(top))
  .map(([top, names]) => ({
    target: `./${top}/${joinsRooms[top] ? `!(${joinsRooms[top].join('|')}).ts` : '*'}`,
    from: names.map(name => `./${top}/${name}`),
    message: `What stands in ${top} itself is for all its folders, and may import none of them.`,
  }));

/**
 * Where several entries match a file, the later one replaces a rule's options and doesn't add to
 * them. That is why the last entry repeats betweenFolders beside the two stricter lists; without
 * it, application sources would lose those zones. Tests are left out there and keep the general
 * entry. The promise rules need type information, which projectService supplies.
 */
export default tseslint.config(
  { ignores: ['dist', 'dist-unfinished', 'release', 'node_modules'] },
  {
    files: ['**/*.ts', '**/*.tsx'],
    extends: [tseslint.configs.recommended, prettier],
    languageOptions: { parserOptions: { projectService: true, tsconfigRootDir: import.meta.dirname } },
    plugins: { 'import-x': importX },
    rules: {
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/no-misused-promises': [
        'error',
        { checksVoidReturn: { attributes: false, properties: false } },
      ],
      '@typescript-eslint/no-explicit-any': 'off',
      '@typescript-eslint/no-unused-vars': [
        'error',
        { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrors: 'none', ignoreRestSiblings: true },
      ],
      'no-control-regex': 'off',
      eqeqeq: ['error', 'always', { null: 'ignore' }],
      'import-x/no-restricted-paths': [
        'error',
        {
          basePath: import.meta.dirname,
          zones: betweenFolders,
        },
      ],
    },
  },
  {
    files: ['src/page/**/*.{ts,tsx}'],
    plugins: { 'react-hooks': reactHooks },
    rules: { 'react-hooks/rules-of-hooks': 'error', 'react-hooks/exhaustive-deps': 'error' },
  },
  {
    files: ['src/**/*.{ts,tsx}'],
    ignores: ['src/**/*.test.{ts,tsx}'],
    rules: {
      // Tests may look at what uses their subject.
      'import-x/no-restricted-paths': [
        'error',
        { basePath: import.meta.dirname, zones: [...betweenFolders, ...betweenLayers, ...besideRooms] },
      ],
      'no-restricted-imports': [
        'error',
        {
          patterns: [
            { group: ['**/testing/**'], message: 'Development tools never become part of the application.' },
          ],
        },
      ],
    },
  },
);
