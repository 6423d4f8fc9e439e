import { createHighlighterCore, isSpecialLang } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import { bundledLanguages } from 'shiki/langs';
import githubLight from 'shiki/themes/github-light.mjs';
import materialThemeDarker from 'shiki/themes/material-theme-darker.mjs';

/** One theme, or both at once: then each word has the dark colour, and the light one in the variable `--shiki-light`. */
export type HighlightOptions = { lang: string } & (
  { theme: string } | { themes: { light: string; dark: string }; defaultColor: 'dark' }
);

export interface HighlightRequest {
  id: number;
  code: string;
  options: HighlightOptions;
}

export type HighlightAnswer = { id: number } & ({ html: string } | { error: string });

/** Results go back together, but nobody waits longer than this for one that is ready. */
const ANSWER_EVERY_MS = 8;
/** For one line; what is left of it stays without colours. The first line of a language also pays for its grammar, which
 *  takes longer than the highlighter's own limit on a busy machine. */
const LINE_LIMIT_MS = 10_000;
/** Longer ones were written by a machine, and drawing their many colours takes longer than making them. */
const LONGEST_LINE = 20_000;

/** Colours that are hard to read on the ground of a code block, least of all on that of a changed line. */
const colorReplacements = {
  'github-light': {
    '#6a737d': '#5f6872',
    '#22863a': '#1b6f2f',
    '#d73a49': '#c42b3b',
    '#e36209': '#b34700',
    '#fafbfc': '#c42b3b',
    '#f6f8fa': '#c42b3b',
  },
  'material-theme-darker': {
    '#545454': '#a3a9b4',
    '#916b53': '#c8a48c',
    '#c792ea': '#cf9ff0',
    '#f07178': '#ff9aa0',
  },
};

const highlighter = createHighlighterCore({
  engine: createJavaScriptRegexEngine({ forgiving: true }),
  themes: [githubLight, materialThemeDarker],
});

const preparedLanguages = new Set<string>();

/** The first code of some languages takes seconds, which what is ready soon doesn't wait for. */
const needsPreparation = ({ options: { lang } }: HighlightRequest) =>
  lang in bundledLanguages && !preparedLanguages.has(lang);

onmessage = async ({ data }: MessageEvent<HighlightRequest[]>) => {
  let answers: HighlightAnswer[] = [];
  let sentAt = performance.now();
  const send = () => {
    if (answers.length > 0) postMessage(answers);
    answers = [];
    sentAt = performance.now();
  };
  const waiting = [...data];
  while (waiting.length > 0) {
    const ready = waiting.findIndex(request => !needsPreparation(request));
    if (ready === -1) send();
    const [request] = waiting.splice(Math.max(ready, 0), 1) as [HighlightRequest];
    answers.push(await answer(request));
    if (performance.now() - sentAt > ANSWER_EVERY_MS) send();
  }
  send();
};

async function answer({ id, code, options }: HighlightRequest): Promise<HighlightAnswer> {
  try {
    const { codeToHtml, loadLanguage } = await highlighter;
    const { lang } = options;
    if (!isSpecialLang(lang)) {
      const language = bundledLanguages[lang as keyof typeof bundledLanguages];
      if (!language) throw new Error(`There are no colours for the language "${lang}".`);
      await loadLanguage(language);
    }
    const html = codeToHtml(code, {
      ...options,
      colorReplacements,
      tokenizeTimeLimit: LINE_LIMIT_MS,
      tokenizeMaxLineLength: LONGEST_LINE,
    });
    preparedLanguages.add(lang);
    return { id, html };
  } catch (error) {
    return { id, error: error instanceof Error ? error.message : String(error) };
  }
}
