/*
 * Plays an agent without a language model: regular expressions choose what to do, and the answers
 * are built from what the client's tools return. A tool result in last place is reported as it is.
 * Otherwise the newest user text gets a plain answer if the client offers no tools, or goes
 * through the table of abilities, where the first usable row takes the captured words, awaits its
 * tools and says what came of them. Nothing is remembered between turns: whether the chat has been
 * greeted is read from its messages.
 */
import { existsSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { findToolPath } from '../../src/core/tools/toolPaths.ts';
import type { Message, ToolArguments } from './contract.ts';
import { askedText, codeBlock, shorten, textOfNumberedLines } from './texts.ts';
import type { Turn as AnyTurn } from './turn.ts';

/** This agent calls tools only as the contract says. */
interface Turn extends Omit<AnyTurn, 'tool'> {
  /**
   * Ties the arguments to the tool's name, so a call that departs from ToolArguments fails type
   * checking. Results stay untyped, so callers look for `error` and give defaults themselves.
   */
  tool<Name extends keyof ToolArguments>(tool: Name, args: ToolArguments[Name]): Promise<any>;
}

/**
 * Answers whoever has not scripted a turn: a newcomer who tries the application, or a check of the whole. It
 * understands a few requests, uses the client's real tools for them, and says only what it found. `pageUrl` is a web page
 * to try the browser with.
 */
export async function friendlyAgent(turn: Turn, pageUrl: string) {
  const { messages, context } = turn.request;
  // A request without context ends up with an empty set and goes to answerWithoutTools, which is
  // why answerWithTools may read `context` without a check.
  const tools = new Set(context?.clientSupportedTools ?? []);
  const last = messages.at(-1);
  if (last?.role === 'tool') await reportResult(turn, last);
  else {
    const asked = askedText(messages.findLast(message => message.role === 'user'));
    if (!tools.size) await answerWithoutTools(turn, asked);
    else await answerWithTools(turn, asked, tools, pageUrl);
  }
  // Closes the turn after whichever branch ran. A branch must therefore await all that it says and
  // calls, or its text would come after the reply.
  turn.reply();
}

/**
 * One row of the table. The capture groups of `asked` become the words of `answer` in the same
 * order, so a pattern and the parameters of its function have to change together. The table checks
 * for `tool` alone, not for other tools that `answer` may call.
 */
interface Ability {
  /**
   * Must not have the flag g or y: these patterns live as long as the process, and exec would then
   * start where an earlier match ended.
   */
  asked: RegExp;
  tool: keyof ToolArguments;
  /** Not done while the user only wants to ask or plan. */
  acts?: true;
  /**
   * The words come without their quotation marks, and a group that took no part in the match comes
   * as an empty string, not as undefined.
   */
  answer: (turn: Turn, words: string[]) => Promise<void>;
}

/**
 * One group: a text in backticks or double quotes, which may hold spaces, or a bare word that does
 * not end in punctuation. “create a file notes.md.” thus gives `notes.md`. The marks stay in the
 * group until unquote takes them off.
 */
const name = '(`[^`]+`|"[^"]+"|[^\\s`"]*[^\\s`".,;:!?])';
/**
 * A text in backticks, or else the rest of the line. The lazy match stops before a closing please,
 * so “run npm test, please” gives `npm test`.
 */
const commandLine = '(`[^`]+`|[^\n]+?(?=(?:,? please\\W*)?(?:\n|$)))';
/**
 * Anchors a pattern to the start of the text, so that a verb in the middle of a sentence is not
 * taken for an order.
 */
const please = '^(?:please |can you |could you )?';

/** The first that fits is done. */
const abilities: Ability[] = [
  { asked: /^the plan is approved\b/i, tool: 'write_file', acts: true, answer: carryOutPlan },
  {
    asked: new RegExp(
      `${please}(?:use|call) (?:the )?(?:tool )?${name} (?:of|from|on) (?:the )?(?:mcp )?(?:server )?${name}(?: with (.+))?$`,
      'is',
    ),
    tool: 'CallMcpTool',
    acts: true,
    answer: callMcpTool,
  },
  { asked: /\bmcp (?:servers?|tools?)\b/i, tool: 'CallMcpTool', answer: listMcpServers },
  {
    asked: new RegExp(
      `${please}(?:look at|open|show me|show|visit|go to) (?:the page )?(https?://\\S*[^\\s.,;:!?])`,
      'i',
    ),
    tool: 'CallMcpTool',
    acts: true,
    answer: lookAtPage,
  },
  {
    asked: new RegExp(
      `${please}click (?:on )?(?:the )?${name}(?: (?:button|link))?(?: (?:in|on) the (?:page|browser))?$`,
      'i',
    ),
    tool: 'CallMcpTool',
    acts: true,
    answer: clickInPage,
  },
  {
    asked: new RegExp(
      `${please}type ${name} into (?:the )?${name}(?: field)?(?: (?:in|on) the (?:page|browser))?$`,
      'i',
    ),
    tool: 'CallMcpTool',
    acts: true,
    answer: typeInPage,
  },
  { asked: /\bask me\b/i, tool: 'AskQuestions', answer: askQuestions },
  {
    // "test" alone begins a command of the shell, which would succeed with any word.
    asked: new RegExp(
      `${please}run (?:tests?(?= with |\\W*(?:\n|$))|(?:(?:all|the|my) )+(?!command )(?:\\w+ )?tests?(?![\\w/.-]+\\w))(?:[^\n]*? (?:with|using) ${commandLine})?`,
      'i',
    ),
    tool: 'run_terminal_cmd',
    acts: true,
    answer: runTests,
  },
  {
    asked: new RegExp(`${please}run (?:the (?:command )?)?(?!(?:this|it|my|a) )${commandLine}`, 'i'),
    tool: 'run_terminal_cmd',
    acts: true,
    answer: runCommand,
  },
  {
    asked: new RegExp(
      `\\b(?:create|make|write|add) (?:a |an |the )?(?:new )?file(?: (?:called|named))?(?: (?!(?:with|that|containing|in|for|and) |please\\W*$)${name})?`,
      'i',
    ),
    tool: 'write_file',
    acts: true,
    answer: createFile,
  },
  {
    asked: new RegExp(`${please}(?:replace|change) ${name} (?:with|by|to|into) ${name} in ${name}`, 'i'),
    tool: 'search_replace',
    acts: true,
    answer: replaceText,
  },
  {
    asked: new RegExp(`${please}(?:delete|remove) (?:the )?(?:file )?${name}$`, 'i'),
    tool: 'delete_file',
    acts: true,
    answer: deleteFile,
  },
  {
    asked: new RegExp(`${please}(?:search|look|grep|find)(?: for)? ${name}$`, 'i'),
    tool: 'grep',
    answer: searchText,
  },
  {
    asked: new RegExp(`${please}(?:read|show me|show|open) (?:the )?(?:file )?${name}$`, 'i'),
    tool: 'read_file',
    answer: readFile,
  },
  { asked: /\bplan\b/i, tool: 'CreatePlan', acts: true, answer: writePlan },
];

/**
 * Also the mark of a chat that has been greeted: answerWithTools searches the assistant's earlier
 * messages for exactly this text.
 */
const INTRODUCTION =
  'You are talking to the stand-in agent of a development checkout. It uses the real tools, but understands only a few' +
  ' requests.';

/**
 * Users will type these as they stand, so they have to change together with the patterns of the
 * abilities.
 */
const hints = (pageUrl: string) =>
  [
    'Try:',
    '',
    '- run `npm --version`',
    '- create a file `notes.md`',
    '- ask me something',
    '- make a plan',
    '- search for `TODO`',
    '- which MCP servers are there?',
    `- look at ${pageUrl}`,
  ].join('\n');

/**
 * What no row takes falls through in steps: in plan mode it gets a plan, if the client can show
 * one; otherwise the first such request of a chat gets the tour of lookAround, and later ones get
 * the hints.
 */
async function answerWithTools(turn: Turn, asked: string, tools: Set<string>, pageUrl: string) {
  const { messages, context } = turn.request;
  const mode = context.mode ?? 'agent';
  // Patterns that end in `$` would fail on “delete notes.md, please”. The full text is still tried
  // first: “search for please” shortened to “search for” would search for the word “for”.
  const withoutPlease = asked.replace(/,?\s+please\W*$/i, '');
  // The order of the rows settles overlaps. “run tests” fits runTests and runCommand, and if the
  // latter came first, it would run a command called `tests`.
  for (const { asked: pattern, tool, acts, answer } of abilities) {
    // It may be what they search for.
    const words = pattern.exec(asked) ?? pattern.exec(withoutPlease);
    // A row whose tool the client lacks is passed over without a word, so a later row that fits
    // can still take the request.
    if (!words || !tools.has(tool)) continue;
    if (!acts || mode === 'agent') return await answer(turn, words.slice(1).map(unquote));
    // In plan mode the loop goes on instead, so “run npm test” matches its row, is not run, and
    // ends at writePlan below.
    if (mode === 'ask') {
      return await turn.say('In ask mode I only look and answer. Switch to agent mode, and ask me again.');
    }
  }
  if (mode === 'plan' && tools.has('CreatePlan')) return await writePlan(turn);
  if (!messages.some(({ role, text }) => role === 'assistant' && text?.includes(INTRODUCTION)))
    return await lookAround(turn, tools, pageUrl);
  // Line breaks become spaces, so that the quotation fits within the sentence.
  const quoted = shorten(asked.replace(/\s+/g, ' ') || '(no text)', 100);
  await turn.say(`I don't understand “${quoted}”. ${hints(pageUrl)}`);
}

async function answerWithoutTools(turn: Turn, asked: string) {
  // Counts the pictures of the last message alone, not those from earlier in the chat.
  const pictures = turn.request.messages.at(-1)?.images?.length ?? 0;
  // A mark after each line break keeps a text of several lines within one Markdown quotation.
  // Shortening comes first, so the marks don't count towards the 300.
  await turn.say(
    [
      `You wrote:\n\n> ${shorten(asked || '(no text)', 300).replace(/\n/g, '\n> ')}`,
      ...(pictures ? [`With it came ${count(pictures, 'picture')}.`] : []),
      '**I have no tools here**, so I can neither look at your files nor change them. I am the stand-in agent of a' +
        ' development checkout and can only answer from this text.',
    ].join('\n\n'),
  );
}

// ------------------------------------------------------------ looking

async function lookAround(turn: Turn, tools: Set<string>, pageUrl: string) {
  await turn.think('I will list the folder first, then read what describes the project.');
  await turn.say('Let me look at your project.');
  // Gathers one paragraph per source, in the order of the final text. listFolder adds its own and
  // returns the names for the search below. A tool that the client lacks just leaves its paragraph
  // out.
  const found: string[] = [];
  const files: string[] = tools.has('list_dir') ? await listFolder(turn, found) : [];

  // A readme wins over package.json wherever they stand in the list. `README` and `readme.md` fit,
  // `README.en.md` does not.
  const described =
    files.find(file => /^readme(\.\w+)?$/i.test(file)) ?? files.find(file => file === 'package.json');
  if (described && tools.has('read_file')) {
    const { content } = await turn.tool('read_file', { target_file: described });
    found.push(`**\`${described}\`**: ${describeFile(described, textOfNumberedLines(content))}`);
  }

  // Only a clear false skips git. If the client doesn't say, the command is tried, and
  // describeGitStatus tells of a failure.
  if (tools.has('run_terminal_cmd') && turn.request.context.userInfo?.isGitRepo !== false) {
    turn.reportUsage();
    const command = 'git status --short --branch';
    const status = await turn.tool('run_terminal_cmd', { command, explanation: 'See what has changed' });
    found.push(describeGitStatus(status));
  }
  // The blank line before `---` makes it a rule; right under a line of text, Markdown would turn
  // that text into a heading. The introduction said here keeps the tour from coming again in this
  // chat.
  await turn.say(['## What I found', ...found, '---', `${INTRODUCTION} ${hints(pageUrl)}`].join('\n\n'));
}

/**
 * Shows at most twelve names but returns the whole list, as the readme may stand further down.
 */
async function listFolder(turn: Turn, found: string[]): Promise<string[]> {
  const { files = [], error } = await turn.tool('list_dir', { path: '.' });
  // A closing slash marks a folder, and the rest count as files: `src/`, `a.ts` and `b.ts` make 1
  // folder and 2 files.
  const folders = files.filter((file: string) => file.endsWith('/'));
  const shown = files.slice(0, 12).map((file: string) => `\`${file}\``);
  // The error is looked at before the length, because a failed listing without files would
  // otherwise pass for an empty folder.
  found.push(
    error
      ? `**The folder** could not be listed: ${error}`
      : files.length === 0
        ? '**The folder** is empty.'
        : `**The folder** holds ${count(folders.length, 'folder')} and ` +
          `${count(files.length - folders.length, 'file')}: ${shown.join(', ')}${files.length > 12 ? ' and more' : ''}.`,
  );
  return files;
}

function describeFile(file: string, text: string | undefined) {
  if (text === undefined) return 'I could not read it as text.';
  if (file === 'package.json') {
    try {
      const { name, description, scripts } = JSON.parse(text);
      const commands = Object.keys(scripts ?? {}).map(script => `\`npm run ${script}\``);
      return (
        `the package ${name ? `“${name}”` : 'has no name'}${description ? `, ${description}` : ''}.` +
        (commands.length ? ` It has the commands ${commands.slice(0, 8).join(', ')}.` : '')
      );
    } catch {
      return 'it is not valid JSON.';
    }
  }
  const title = /^#+ +(.+)$/m.exec(text)?.[1];
  // Takes the first block between blank lines that begins like prose, which passes over headings,
  // badges, HTML and lists with hyphens. A heading with text right below it is one block and is
  // passed over whole.
  const paragraph = text
    .split(/\r?\n\s*\r?\n/)
    .map(part => part.trim())
    .find(part => /^[\p{L}\p{N}*_"“]/u.test(part));
  return (
    [title && `“${title.trim()}”.`, paragraph && shorten(paragraph.replace(/\s+/g, ' '), 300)]
      .filter(Boolean)
      .join(' ') || 'it holds no sentence that I could quote.'
  );
}

function describeGitStatus(status: any) {
  // `error` means that the tool failed, another exit code that git did, as it does outside a
  // repository.
  if (status.error || status.exitCode !== 0) {
    return `**Git** gave no status: ${shorten(String(status.error ?? status.stdout ?? ''), 200)}`;
  }
  // Without trimEnd the final line break would leave an empty entry, and a clean folder would
  // count as 1 changed file.
  const [branch, ...changes] = String(status.stdout).trimEnd().split('\n');
  // Both `## main...origin/main [ahead 1]` and `## No commits yet on main` come down to `main`.
  const where = `**Git**: branch \`${branch.replace(/^## (No commits yet on )?/, '').replace(/\.\.\..*/, '')}\``;
  if (!changes.length) return `${where}, nothing to commit.`;
  return `${where}, ${count(changes.length, 'changed file')}.\n\n${codeBlock(changes.slice(0, 15).join('\n'))}`;
}

async function readFile(turn: Turn, [file]: string[]) {
  const { content, error } = await turn.tool('read_file', { target_file: file });
  const text = textOfNumberedLines(content);
  // If there is no error but the content yields no text, the content itself is given as the
  // reason.
  if (error || text === undefined) return await turn.say(`I could not show \`${file}\`: ${error ?? content}`);
  const lines = text.split('\n');
  const language = /\.(\w+)$/.exec(file)?.[1] ?? '';
  await turn.say(`\`${file}\` has ${count(lines.length, 'line')}. `);
  await turn.say(
    `${lines.length > 30 ? 'It begins' : 'It says'}:\n\n${codeBlock(lines.slice(0, 30).join('\n'), language)}`,
  );
}

async function searchText(turn: Turn, [pattern]: string[]) {
  const { output = '', error } = await turn.tool('grep', { pattern, path: '.' });
  if (error) return await turn.say(`The search failed: ${error}`);
  // An empty output splits into one empty string, which would count as a hit if it were not
  // filtered out.
  const lines = String(output).split('\n').filter(Boolean);
  await turn.say(
    lines.length
      ? `The search for \`${pattern}\` gave this:\n\n${codeBlock(lines.slice(0, 20).join('\n'))}`
      : `I found \`${pattern}\` nowhere in the project.`,
  );
}

// ------------------------------------------------------------ acting

async function runTests(turn: Turn, [given]: string[]) {
  // A command that the user named wins: “run the tests with `make check`” runs `make check`.
  if (given) return await runCommand(turn, [given]);
  // Looks at the disk itself, not through a tool, so the service has to run on the computer that
  // holds the workspace.
  if (existsSync(join(turn.request.context.workspaceRoot!, 'package.json'))) {
    return await runCommand(turn, ['npm test']);
  }
  await turn.say(
    "I can't find out how the tests of this project are run, as I see no `package.json`. Tell me the command, for" +
      ' example “run the tests with `python3 -m unittest`”.',
  );
}

/**
 * Closing marks are dropped unless a space, slash or dot stands before them: `npm test.` becomes
 * `npm test`, while `go test ./...` stays whole.
 */
async function runCommand(turn: Turn, [words]: string[]) {
  // The dots of "go test ./..." end no sentence.
  const command = words.replace(/(?<![\s/.])[.?!]+$/, '');
  await turn.say(`I'll run \`${command}\`.`);
  const result = await turn.tool('run_terminal_cmd', { command });
  await turn.say(describeCommand(command, result));
}

/**
 * The background is checked before the exit code, so that a command still going on is not
 * described as ended. Of a long output the last 2,000 characters are kept, where a summary or
 * failure tends to stand.
 */
function describeCommand(command: string, result: any) {
  if (result.error) return `It did not run: ${result.error}`;
  if (result.background) return `\`${command}\` goes on in the background as task \`${result.task_id}\`.`;
  const output = String(result.stdout ?? result.preview ?? '').trim();
  const outcome = result.exitCode === 0 ? 'succeeded' : `ended with exit code ${result.exitCode}`;
  return `\`${command}\` ${outcome}${output ? `:\n\n${codeBlock(output.slice(-2_000))}` : ' and printed nothing.'}`;
}

async function createFile(turn: Turn, [named]: string[]) {
  // A name that was not given arrives as an empty string, which `??` would let through.
  const file = named || 'notes.md';
  const asked = askedText(turn.request.messages.findLast(message => message.role === 'user'));
  // The table captures the name alone, so the contents are sought in the full text: `with "hello"`
  // gives `hello`. Straight and curly quotation marks have a group each, of which one is filled.
  const given = /\b(?:with|containing|that says)\b[^"“`]*(?:"([^"]+)"|“([^”]+)”)/i.exec(asked);
  const text = given ? (given[1] ?? given[2]) : `# ${file}\n\nA first line, to be replaced by your own.`;
  await turn.say(await writeNewFile(turn, file, `${text}\n`));
}

/** Says what came of it. Never replaces a file that is there: what is in it belongs to the user. */
async function writeNewFile(turn: Turn, file: string, contents: string) {
  // Here success of lstat means stop, and failure may mean go on: ENOENT and ENOTDIR say that
  // nothing has this name. Any other code, such as EACCES, leaves the question open, so nothing is
  // written.
  try {
    // Asking with a tool would show the user a failure above each new file. A link to nothing is theirs, too.
    await lstat(await findToolPath(turn.request.context.workspaceRoot!, file));
    return `There is a \`${file}\` already, so I left it as it is.`;
  } catch (error: any) {
    if (!['ENOENT', 'ENOTDIR'].includes(error.code))
      return `I left \`${file}\` alone, because I could not see whether it exists: ${error.message}`;
  }
  const result = await turn.tool('write_file', { file_path: file, contents });
  return result.error ? `\`${file}\` could not be written: ${result.error}` : `I created \`${file}\`.`;
}

/**
 * The words come in the order of the sentence: old text, new text, file. All occurrences are
 * replaced, as the sentence has no way to single one out.
 */
async function replaceText(turn: Turn, [old_string, new_string, file_path]: string[]) {
  const result = await turn.tool('search_replace', { file_path, old_string, new_string, replace_all: true });
  await turn.say(
    result.error
      ? `I changed nothing in \`${file_path}\`: ${result.error}`
      : `I replaced \`${old_string}\` in \`${file_path}\`, ${count(result.replacements, 'time')}.`,
  );
}

async function deleteFile(turn: Turn, [target_file]: string[]) {
  const { error } = await turn.tool('delete_file', { target_file });
  await turn.say(error ? `\`${target_file}\` is still there: ${error}` : `I deleted \`${target_file}\`.`);
}

async function askQuestions(turn: Turn) {
  // The id is made from the label: “A new feature” becomes `a-new-feature`.
  const option = (label: string) => ({ id: label.toLowerCase().replace(/\W+/g, '-'), label });
  const questions = [
    {
      id: 'work',
      prompt: 'What are you working on?',
      options: ['A new feature', 'A fault', 'Tidying up'].map(option),
    },
    {
      id: 'help',
      prompt: 'What should an agent help you with?',
      options: ['Reading code', 'Writing code', 'Running commands'].map(option),
      allow_multiple: true,
    },
  ];
  const { answers = {}, error } = await turn.tool('AskQuestions', { title: 'About your work', questions });
  if (error) return await turn.say(`I could not ask: ${error}`);
  // Answers are keyed by the question's id. Questions without one are filtered out before their
  // labels are read.
  const given = questions
    .filter(({ id }) => answers[id])
    .map(({ id, prompt }) => `- ${prompt} **${answers[id].selected_labels.join(', ')}**`);
  await turn.say(
    given.length ? `Thank you. You answered:\n\n${given.join('\n')}` : "You didn't answer, and that is fine.",
  );
}

// ------------------------------------------------------------ MCP servers

/** The application's own server. */
const BROWSER = 'orvanteel-browser';

async function listMcpServers(turn: Turn) {
  const servers = turn.request.context.mcp?.servers ?? [];
  if (!servers.length) return await turn.say('No MCP server is configured. They are listed in `mcp.json`.');
  const described: string[] = [];
  for (const { name, folderPath } of servers) {
    // The tools are known from their descriptions, one JSON file each, so no server is called:
    // `browser_tabs.json` stands for `browser_tabs`. A failed listing reads as no tools seen.
    const { files = [] } = await turn.tool('list_dir', { path: `${folderPath}/tools` });
    const tools = files.map((file: string) => `\`${file.replace(/\.json$/, '')}\``);
    described.push(`- **${name}**: ${tools.join(', ') || 'no tools that I could see'}`);
  }
  const hasBrowser = servers.some(({ name }) => name === BROWSER);
  // Worded so that callMcpTool's pattern accepts it when typed back, with the JSON in backticks as
  // the third word.
  const hint = `Try: use \`browser_tabs\` of \`${BROWSER}\` with \`{"action": "list"}\``;
  await turn.say([...described, ...(hasBrowser ? ['', hint] : [])].join('\n'));
}

async function callMcpTool(turn: Turn, [toolName, server, given]: string[]) {
  const folder = turn.request.context.mcp?.servers.find(({ name }) => name === server)?.folderPath;
  if (!folder) return await turn.say(`There is no MCP server \`${server}\` in this chat.`);
  // The description serves to name the argument for a plain text. If it is no JSON, the call is
  // still made.
  const file = await turn.tool('read_file', { target_file: `${folder}/tools/${toolName}.json` });
  const call = { server, toolName, arguments: toolArguments(given, textOfNumberedLines(file.content)) };
  const result = await turn.tool('CallMcpTool', call);
  if (typeof result === 'string') return await turn.say(result);
  if (result.error) return await turn.say(`\`${toolName}\` gave an error: ${result.error}`);
  const text = JSON.stringify(result, null, 2).slice(0, 4_000);
  await turn.say(`\`${toolName}\` answered:\n\n${codeBlock(text, 'json')}`);
}

/** A text that is no JSON is meant for the first of the tool's arguments. */
function toolArguments(given: string, description: string | undefined) {
  if (!given) return {};
  try {
    const value = JSON.parse(given);
    // A number or a quoted text is valid JSON but no set of arguments, so `5` goes on to become
    // the text of the first argument.
    if (typeof value === 'object') return value;
  } catch {
    // It is a text.
  }
  // The order of the schema's properties decides: with `url` before `tab`, the text goes to `url`.
  // Without any properties the argument is called `text`.
  const [first = 'text'] = Object.keys(parseOr(description).inputSchema?.properties ?? {});
  return { [first]: given };
}

/**
 * Gives an empty object for a missing or malformed text, so callers can read fields without a try
 * of their own.
 */
function parseOr(description = ''): any {
  try {
    return JSON.parse(description);
  } catch {
    return {};
  }
}

// ------------------------------------------------------------ the built-in browser

async function lookAtPage(turn: Turn, [url]: string[]) {
  await turn.say('I will open it in the browser.');
  const page = await browse(turn, 'browser_navigate', { url });
  if (page.error) return await turn.say(`The page did not open: ${page.error}`);
  const seen = await browse(turn, 'browser_snapshot', {});
  if (seen.error) return await turn.say(`I could not read the page: ${seen.error}`);
  // Takes the first link named by a single word, and passes over `link "More information"`, so the
  // suggestion stays a short sentence that clickInPage's pattern accepts.
  const link = /^\s*link "(\w+)"/m.exec(seen.snapshot)?.[1];
  await turn.say(
    `**${page.title || page.url}** is open. This is what I read there:\n\n${outline(seen.snapshot)}` +
      (link ? `\n\nTry: click \`${link}\` in the browser` : ''),
  );
}

function clickInPage(turn: Turn, [label]: string[]) {
  return actInPage(turn, label, 'browser_click', {});
}

function typeInPage(turn: Turn, [text, label]: string[]) {
  return actInPage(turn, label, 'browser_fill', { value: text });
}

/**
 * Clicking and typing share this path: acquire the lock, find the element, act, read the page
 * again, release. If the lock is refused there is nothing to release, so that return may come
 * early.
 */
async function actInPage(turn: Turn, label: string, toolName: string, args: object) {
  const lock = await browse(turn, 'browser_lock', { action: 'acquire' });
  if (lock.error) return await turn.say(`I can't work in the browser: ${lock.error}`);
  const seen = await browse(turn, 'browser_snapshot', { filter: label, interactiveOnly: true });
  // Takes the first reference if several elements fit the label: `[ref=e12]` gives `e12`.
  const ref = /\[ref=([^\]]+)\]/.exec(seen.snapshot ?? '')?.[1];
  // An element that is not found becomes an `error` value instead of an early return, so that the
  // release below is still reached.
  const done = ref
    ? await browse(turn, toolName, { ref, ...args })
    : { error: seen.error ?? `I find nothing called "${label}" on the page.` };
  const after = done.error ? undefined : await browse(turn, 'browser_snapshot', {});
  await browse(turn, 'browser_lock', { action: 'release' });
  if (done.error) return await turn.say(`That did not work: ${done.error}`);
  await turn.say(`Done. The page now reads:\n\n${outline(after?.snapshot)}`);
}

/** What the browser's tool answered, or its `error`. */
async function browse(turn: Turn, toolName: string, args: object): Promise<any> {
  // Brings the forms of an answer to one: a bare string and a result marked isError become `{
  // error }`, and the first text part is parsed as JSON. Text that is no JSON gives an empty
  // object, so callers can't count on any field.
  const result = await turn.tool('CallMcpTool', { server: BROWSER, toolName, arguments: args });
  if (typeof result === 'string') return { error: result };
  if (result.error) return result;
  const text = result.content?.find(({ type }: { type: string }) => type === 'text')?.text ?? '';
  return result.isError ? { error: text } : parseOr(text);
}

/** The first lines of a snapshot, without the references that only the agent needs. */
function outline(snapshot = '') {
  // Lines without use to a reader go before the cut, so they don't take up the 30 that are shown.
  const lines = snapshot.split('\n').filter(line => !/^\s*(?:InlineTextBox|generic "")/.test(line));
  return codeBlock(
    lines
      .slice(0, 30)
      .join('\n')
      .replace(/ \[ref=[^\]]+\]/g, ''),
    'text',
  );
}

// ------------------------------------------------------------ planning

const overviewFile = 'PROJECT-OVERVIEW.md';
/**
 * Shared by the plan and its execution: carryOutPlan reports progress by position, so the order
 * here must be that of its work, and a new step needs a report of its own.
 */
const planSteps = [
  { id: 'list', content: 'List the project folder' },
  { id: 'write', content: `Write \`${overviewFile}\` with what is there` },
];

/**
 * Only proposes. The work is done in a later turn, when a user message begins with “the plan is
 * approved” and leads to carryOutPlan.
 */
async function writePlan(turn: Turn) {
  await turn.think('A plan should hold only what I can really carry out.');
  await turn.say('Here is a plan that I can carry out myself.');
  const { error } = await turn.tool('CreatePlan', {
    name: 'Write a project overview',
    overview: `A short \`${overviewFile}\` that tells newcomers what lies where.`,
    plan: [
      '# Write a project overview',
      '',
      'I list the top of the project folder and write down what is there. No existing file is changed.',
    ].join('\n'),
    todos: planSteps,
  });
  // A client that has the plan in hand usually leaves before it hears this.
  await turn.say(error ? `The plan could not be written: ${error}` : 'The plan is ready for your decision.');
}

async function carryOutPlan(turn: Turn) {
  const tools = new Set(turn.request.context.clientSupportedTools);
  // `done` is the number of finished steps, and the step at that index is the one in progress:
  // report(1) gives completed, in_progress; report(2) leaves both completed.
  const report = async (done: number) => {
    if (!tools.has('todo_write')) return;
    const status = (index: number): 'completed' | 'in_progress' | 'pending' =>
      index < done ? 'completed' : index === done ? 'in_progress' : 'pending';
    await turn.tool('todo_write', {
      todos: planSteps.map((step, index) => ({ ...step, status: status(index) })),
    });
  };
  await report(0);
  const { files = [] } = await turn.tool('list_dir', { path: '.' });
  await report(1);
  const entries = files.map((file: string) => `- \`${file}\``);
  // The sentence is held back until the last report, so that it ends the turn.
  const outcome = await writeNewFile(
    turn,
    overviewFile,
    ['# Project overview', '', ...entries, ''].join('\n'),
  );
  await report(2);
  await turn.say(outcome);
}

// ------------------------------------------------------------ going on

/** The client goes on after a tool whose result it could not post, or after a command in the background. */
async function reportResult(turn: Turn, message: Message) {
  let result: any;
  try {
    result = JSON.parse(message.text ?? '');
  } catch {
    result = { output_tail: message.text };
  }
  // The tools name their output differently, and the first field present is shown. A message that
  // was no JSON has been put under output_tail above.
  const output = result.output_tail ?? result.stdout ?? result.content;
  const outcome = result.error ? `failed: ${result.error}` : 'has its result';
  // Compared with undefined below, not tested for truth, since 0 is a code worth showing.
  const code = result.exit_code ?? result.exitCode;
  await turn.say(
    `\`${message.toolName}\` ${outcome}${code === undefined ? '' : `, exit code ${code}`}.` +
      (output ? `\n\n${codeBlock(String(output).slice(-2_000))}` : ''),
  );
}

/**
 * Both ends must carry the same mark, so a lone quotation mark stays. The default turns a group
 * without a match into an empty string.
 */
const unquote = (word = '') => word.replace(/^([`"])(.*)\1$/, '$2');

const count = (amount: number, thing: string) => `${amount} ${thing}${amount === 1 ? '' : 's'}`;
