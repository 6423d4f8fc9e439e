/*
 * Shows the message composer and sent messages in fixed states, filled with made-up models, files,
 * commands and pictures. Each composer has a host of its own that keeps the conversation in React
 * state: callbacks change that state, and the next render hands it back as props. Sent messages
 * are drawn from fixed props, and the page keeps only which of them is being edited. Sending,
 * stopping, saving and the like reach no backend; they are pushed to one array shared by all
 * hosts, which tests read from the global object.
 */
import { useState } from 'react';
import { ChatComposer, type ChatComposerProps } from '../../src/page/chat/composer/ChatComposer.tsx';
import { UserMessageBubble } from '../../src/page/chat/composer/UserMessageBubble.tsx';
import { PLUGINS_SLASH_ACTION } from '../../src/page/state/data/slashActions.ts';
import { findModelEntry, findModelProfile } from '../../src/page/state/data/modelValues.ts';
import type { ModelEntry, ModelProfile, QueuedMessage } from '../../src/page/rows/types.ts';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { copyText } from '../../src/page/kit/text/useCopy.ts';
import type { ChatMode, ContextUsage } from '../../src/protocol/conversation/conversation.ts';
import type { InlineImage, MessageReference, TabMention } from '../../src/protocol/conversation/messages.ts';
import type { SlashCatalog } from '../../src/protocol/settings/settingsRequests.ts';
import './Composers.css';

/** All that a conversation keeps for its composer. */
interface Conversation {
  text: string;
  references: MessageReference[];
  tabs: TabMention[];
  images: InlineImage[];
  /**
   * Reordering takes a message out first and then inserts it, so the target index counts in the
   * shortened list: moving 0 to 2 in first, second, third gives second, third, first.
   */
  queue: QueuedMessage[];
  model: string;
  mode: ChatMode;
}

/**
 * Spread beneath the `start` of each state, which therefore names only what differs from an empty
 * draft.
 */
const empty: Conversation = {
  text: '',
  references: [],
  tabs: [],
  images: [],
  queue: [],
  model: 'cedar?effort=high',
  mode: 'agent',
};

const files = [
  'README.md',
  'release notes.md',
  'src/upload.ts',
  'src/upload/retry.ts',
  'test/upload.test.ts',
  'test/upload.ts',
];

const commands: SlashCatalog['commands'] = [
  { name: 'Fix', slug: 'fix', scope: 'project', description: 'Find the fault and mend it' },
  { name: 'Release', slug: 'release', scope: 'user', description: 'Write the notes, tag and publish' },
];
const skills: SlashCatalog['skills'] = [
  {
    id: 'skill-review',
    name: 'Review',
    slug: 'review',
    description: 'Read a change as its reviewer would',
    source: 'agents',
    scope: 'user',
    directory: '/home/me/skills/review',
    bytes: 4000,
  },
];

const auto: ModelEntry = { value: 'auto', label: 'Auto', supportsImages: true, maxImages: 8 };
const cedar: ModelEntry = {
  value: 'cedar',
  label: 'Cedar',
  reasoning: true,
  supportsImages: true,
  maxImages: 4,
  maxContextTokens: 1_000_000,
};
/**
 * They state no picture support, so the host passes a maximum of 0 pictures while one of them is
 * chosen.
 */
const others = Array.from({ length: 300 }, (_, index): ModelEntry => ({
  value: `birch-${index}`,
  label: `Birch ${index}`,
  maxContextTokens: 128_000,
}));
const models = [auto, cedar, ...others];
/**
 * In the order of the models, so index 1 is cedar in both lists, which the replacement below
 * counts on.
 */
const profiles = models.map((model): ModelProfile => ({
  ...model,
  id: model.value,
  defaultModel: model.value,
  models: [model],
  options: [],
}));
// Keeps the id, label and models made above and replaces the empty options. The starting model
// "cedar?effort=high" names the key "effort" with another value than its default, medium.
profiles[1] = {
  ...profiles[1]!,
  description: 'Thorough, for larger pieces of work.',
  options: [
    {
      key: 'thinking',
      label: 'Thinking',
      values: [
        { value: 'off', label: 'Off' },
        { value: 'on', label: 'On', default: true },
      ],
    },
    {
      key: 'effort',
      label: 'Effort',
      values: [
        { value: 'low', label: 'Low' },
        { value: 'medium', label: 'Medium', default: true },
        { value: 'high', label: 'High' },
      ],
    },
    {
      key: 'context',
      label: 'Context',
      values: [
        { value: '200k', label: '200K', default: true },
        { value: '1m', label: '1M' },
      ],
    },
  ],
};

const usage: ContextUsage = {
  usedTokens: 123_456,
  maxTokens: 200_000,
  messageCount: 12,
  model: 'cedar',
  source: 'provider',
};

/**
 * The SVG has to be encoded, as the # of its colours would otherwise start a fragment and cut the
 * data URL short.
 */
const picture: InlineImage = {
  name: 'harbour.svg',
  mimeType: 'image/svg+xml',
  data: `data:image/svg+xml,${encodeURIComponent(
    '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><rect width="90" height="60" fill="#4a9"/><circle cx="45" cy="30" r="18" fill="#fd6"/></svg>',
  )}`,
};
/**
 * Each slug follows a slash in the text of `chips`, though in another order there. The last,
 * "gone", is in neither the commands nor the skills.
 */
const references: MessageReference[] = [
  { kind: 'command', slug: 'fix', label: 'fix', occurrence: 0 },
  { kind: 'skill', id: 'skill-review', slug: 'review', label: 'Review', occurrence: 0 },
  {
    kind: 'quote',
    id: 'quote-1',
    slug: 'quote',
    label: 'It keeps the offset',
    quote: { text: 'It keeps the offset.' },
  },
  { kind: 'element', id: 'element-1', slug: 'button', label: 'button', element: {} },
  { kind: 'command', slug: 'gone', label: 'gone', occurrence: 0 },
];
const tabs = [
  { fileName: 'release notes.md', fullPath: 'release notes.md' },
  { fileName: 'src/', fullPath: 'src/' },
];
const chips = '/fix what @release notes.md, says of @src/ as in /quote and /button then /review and /gone';

function queued(id: string, text: string, more: Partial<QueuedMessage> = {}): QueuedMessage {
  const kept = { references: [], model: 'auto', agent: 'agent', submittedAt: '', createdAt: 0, updatedAt: 0 };
  return { id, text, images: [], tabs: [], ...kept, ...more } as QueuedMessage;
}
const queue = [
  queued('first', 'Then run the tests again'),
  queued('second', 'And describe in the release notes how an upload goes on after the connection was lost', {
    tabs,
  }),
  queued('third', ' ', { images: [picture] }),
];

/** Late enough to be typed ahead of. */
async function findMentions(query: string) {
  await new Promise(resolve => setTimeout(resolve, 200));
  // Matches anywhere in the path and minds upper and lower case: "upload" finds four of the six,
  // an empty query finds all.
  return { paths: files.filter(path => path.includes(query)), isOld: false };
}

/** What a composer's host does, with a record of it for tests. */
function Host({ start, ...props }: { start?: Partial<Conversation> } & Partial<ChatComposerProps>) {
  // `start` counts only at the first render; after that the state goes its own way.
  const [conversation, setConversation] = useState<Conversation>({ ...empty, ...start });
  const { text, queue, model, mode, ...draft } = conversation;
  // Works from the latest state rather than the rendered one, so that several changes in one event
  // add up. Fields that a change leaves out keep their values.
  const change = (changes: (before: Conversation) => Partial<Conversation>) =>
    setConversation(before => ({ ...before, ...changes(before) }));
  const entry = findModelEntry(models, models, model);
  return (
    <ChatComposer
      draftText={text}
      draftReferences={draft.references}
      draftSessionId="gallery"
      tabs={draft.tabs}
      images={draft.images}
      findMentions={findMentions}
      slashCommands={commands}
      slashSkills={skills}
      additionalActions={[PLUGINS_SLASH_ACTION]}
      onAction={(id, text) => void events.push({ action: id, text })}
      onSend={(text, { references }) => {
        events.push({
          sent: text,
          tabs: draft.tabs,
          references,
          images: draft.images.map(({ name }) => name),
        });
        // Returns after the message was recorded but before the draft is cleared, so tests see the
        // refused message and its text stays. Otherwise the draft goes, while queue, model and
        // mode remain.
        if (text.includes('refuse')) return false;
        change(() => ({ text: '', references: [], tabs: [], images: [] }));
      }}
      onStop={() => void events.push('stop')}
      onDraftChange={(text, references) => change(() => ({ text, references }))}
      onAddMention={path => {
        // The last part of the path, with the slash of a folder: "src/upload/retry.ts" gives
        // "retry.ts", and "src/" stays "src/". There is always a match, as the pattern can also
        // match nothing at the end.
        const fileName = /[^/]*\/?$/.exec(path)![0];
        // Compared by full path, since src/upload.ts and test/upload.ts share a file name.
        change(({ tabs }) =>
          tabs.some(tab => tab.fullPath === path) ? {} : { tabs: [...tabs, { fileName, fullPath: path }] },
        );
        return fileName;
      }}
      onRemoveMention={(_fileName, _sessionId, fullPath) =>
        change(({ tabs }) => ({ tabs: tabs.filter(tab => tab.fullPath !== fullPath) }))
      }
      onAddImage={image =>
        change(({ images }) =>
          images.some(({ data }) => data === image.data) ? {} : { images: [...images, image] },
        )
      }
      onRemoveImage={index => change(({ images }) => ({ images: images.toSpliced(index, 1) }))}
      agent={mode}
      onAgentChange={mode => change(() => ({ mode }))}
      model={model}
      models={models}
      modelProfiles={profiles}
      activeModelMeta={entry}
      activeModelProfile={findModelProfile(profiles, model)}
      onModelChange={model => change(() => ({ model }))}
      imageSupport={entry?.supportsImages as boolean}
      maxImages={(entry?.maxImages as number) ?? 0}
      maxContextTokens={entry?.maxContextTokens as number}
      messageQueue={queue}
      onQueueEdit={({ id }) => void events.push({ edit: id })}
      onQueueRemove={id => change(({ queue }) => ({ queue: queue.filter(message => message.id !== id) }))}
      onQueueReorder={(from, to) =>
        change(({ queue }) => ({ queue: queue.toSpliced(from, 1).toSpliced(to, 0, queue[from]!) }))
      }
      onQueueSendNow={id => void events.push({ sendNow: id })}
      {...props}
    />
  );
}

/** What hosts were told, for tests. */
const events: unknown[] = [];
// This is the array itself, so hosts must push to it; a new array in its place would not reach the
// tests.
Object.assign(globalThis, { composerEvents: events });

/**
 * The keys serve as headings, labels and names in the address. All but `start` is spread last over
 * the host's own props and wins over them. The pending id has to be one from `queue`. The same
 * picture is given twice here, which adding it through the host would not allow.
 */
const states: Record<string, Parameters<typeof Host>[0]> = {
  Empty: {},
  'Running, with a queue': { loading: true, start: { queue, text: 'One more thing' }, contextUsage: usage },
  'About to send a queued message': { loading: true, start: { queue }, queueSendNowPendingId: 'second' },
  'Chips and pictures': {
    start: { text: chips, references, tabs, images: [picture, picture], mode: 'plan' },
  },
  'Automatic model': { start: { model: 'auto', mode: 'ask' } },
};

/**
 * The keys are also the message ids, by which the page knows the message being edited.
 */
const asks: Record<string, Parameters<typeof UserMessageBubble>[0]> = {
  Short: { text: 'Go on' },
  Long: { text: 'One line of the message\n'.repeat(7), images: [picture] },
  Chips: { text: chips, mentions: tabs, references },
  Running: { text: 'Nothing can be changed now', changeObstacle: 'Stop the current response first.' },
};

/** The composer in its states, and sent messages. The address says which one to show alone: "#composer/Empty". */
export function Composers() {
  // Decoded because names have spaces: "#composer/Automatic%20model" gives "Automatic model".
  // Without a part after the slash, everything is shown.
  const only = decodeURIComponent(location.hash).split('/')[1];
  // One name for all messages, so starting to edit one ends the editing of another.
  const [editing, setEditing] = useState('');
  return (
    <main className="composers">
      {Object.entries(states)
        .filter(([name]) => !only || name === only)
        .map(([name, props]) => (
          <section key={name} aria-label={name}>
            <h2>{name}</h2>
            <Host {...props} />
          </section>
        ))}
      {Object.entries(asks)
        .filter(([name]) => !only || name === only)
        .map(([name, props]) => (
          <section key={name} aria-label={name}>
            <UserMessageBubble
              {...props}
              messageId={name}
              isEditing={editing === name}
              findMentions={findMentions}
              slashCatalog={{ commands, skills }}
              imageSupport
              maxImages={2}
              onCopy={copyText}
              onStartEdit={setEditing}
              onCancelEdit={() => setEditing('')}
              onSaveEdit={(id, message) => {
                // Only recorded: `asks` stays as it is, so the message gets its old text again
                // after saving.
                events.push({ saved: id, ...message });
                setEditing('');
              }}
              onFork={id => void events.push({ fork: id })}
            />
          </section>
        ))}
      <TooltipLayer />
    </main>
  );
}
