/** Something that the application does when its name is typed after a slash. */
export interface SlashAction {
  id: string;
  label: string;
  /** With its slash. */
  command: string;
  aliases?: string[];
  description?: string;
  /** It opens a page, and what follows its name is given to that page. */
  opensPage?: boolean;
  /** Whether it takes this text of several lines; without this it takes none. */
  takesLines?(text: string): boolean;
}

/** Those that every conversation has. */
export const BUILTIN_SLASH_ACTIONS: SlashAction[] = [
  {
    id: 'summarize',
    label: 'Summarize conversation',
    command: '/summarize',
    aliases: ['/summary', '/summarise'],
    description: 'Reduce context usage',
  },
];

/** For conversations that are already stored. */
export const REMOTE_SLASH_ACTION: SlashAction = {
  id: 'remote',
  label: 'Remote control',
  command: '/remote',
  description: 'Control this chat from your dashboard',
};

export const PLUGINS_SLASH_ACTION: SlashAction = {
  id: 'plugins',
  label: 'Plugins',
  command: '/plugins',
  aliases: ['/plugin'],
  description: 'Browse and manage plugins',
  opensPage: true,
};
