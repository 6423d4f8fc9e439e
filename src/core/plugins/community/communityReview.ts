/*
 * Fetches one commit of a plugin's repository and works out from its files what the plugin offers
 * here, ending in an entry or in a CommunityPluginError that tells the user why not. A Review does
 * the work in two steps: run() fills in the manifests, items, servers and left-out texts, and
 * result() builds the entry from them. Both steps read files through the open commit, so they must
 * end before its callback does. Parts that can't be used are mostly noted as texts in the entry,
 * while hooks that aren't turned off, dependencies and unreadable manifests refuse the whole
 * plugin.
 */
import { posix } from 'node:path';
import { cutText, isObject, shortened } from '../../../protocol/values/values.ts';
import { CommunityCommit } from '../download/communityCommit.ts';
import type { CommunityEntry, CommunityItem } from './communityEntry.ts';
import { CommunityPluginError, NO_LONGER_THERE } from '../download/communityPluginError.ts';
import { readServers } from './communityServers.ts';
import { imageUrl } from '../imageUrl.ts';
import { gitHubOrigin } from '../download/isolatedGit.ts';
import {
  claudeManifest,
  cleaned,
  codexManifest,
  countedCodexManifest,
  iconPaths,
  listingText,
  relativePath,
  shownTexts,
  withOwnText,
} from '../listingTexts.ts';
import {
  asList,
  type CommunitySource,
  type MarketplaceListing,
  type SavedMarketplace,
} from '../marketplaces/marketplaceLists.ts';
import { PluginFolder } from '../download/pluginFolder.ts';
import { declaresHooks, frontMatter } from '../download/pluginFrontMatter.ts';

const SERVERS_FILE = '.mcp.json';
const HOOKS_FILE = 'hooks/hooks.json';
/** Of the skills and commands, and of what is left out. One file can stand for any number of commands. */
const MAX_ITEMS = 1500;
/** A chat connects to all of them. */
const MAX_SERVERS = 100;
/**
 * Holds for each paragraph and then again for the joined text.
 */
const MAX_ABOUT_LENGTH = 2000;
/** Of the names in a message. */
const MAX_NAMES = 5;

/** Looks into a plugin of a marketplace before anybody installs it: what it is, and what of it works here. */
export async function inspectCommunityPlugin(
  marketplace: SavedMarketplace,
  listing: MarketplaceListing,
): Promise<{ iconUrl?: string; entry: CommunityEntry }> {
  // A listing without a source has nothing to fetch, so its own reason is shown when it has one.
  const { source } = listing;
  if (!source) {
    throw new CommunityPluginError(listing.unsupported ?? 'It can’t be installed in Orvanteel.');
  }
  // The most exact pointer wins: a commit id, then a branch or tag, then the default branch.
  return CommunityCommit.open(source.repo, source.sha ?? source.ref ?? 'HEAD', async commit => {
    // The opened id is that of the commit which the pointer leads to. A sha that names an
    // annotated tag therefore gives a different id and is refused, so that the entry's revision is
    // always the pinned one.
    if (source.sha && commit.id !== source.sha) throw new CommunityPluginError(NO_LONGER_THERE);
    const tree = await commit.tree(source.path);
    if (!tree) throw new CommunityPluginError('This plugin’s folder isn’t in its repository.');
    const folder = new PluginFolder(commit, tree.files);
    const review = new Review(marketplace, listing, source, folder);
    await review.run();
    // Has to stay inside the callback, because the icon is read only now and the commit's folder
    // is deleted once the callback ends.
    return review.result(commit.id, tree.hash);
  });
}

/**
 * The path is relative to the plugin's folder. Several of these may share one path under different
 * names.
 */
interface MarkdownFile {
  path: string;
  /** Only for commands that the plugin names apart from their file. */
  name?: string;
}

/**
 * Good for one run: the items and left-out texts only grow, so a second run() would list the
 * left-out parts twice. result() relies on what run() has stored.
 */
class Review {
  readonly #marketplace: SavedMarketplace;
  readonly #listing: MarketplaceListing;
  readonly #source: CommunitySource;
  readonly #folder: PluginFolder;
  /**
   * Both manifests stay empty until #readManifests, so whatever asks for a declared part has to
   * come after it.
   */
  #codex: Record<string, any> = {};
  #claude: Record<string, any> = {};
  /**
   * The key is the label in lower case, and the order of insertion is the order in the entry.
   */
  readonly #items = new Map<string, CommunityItem>();
  readonly #topByFile = new Map<string, ReturnType<typeof readTop>>();
  /**
   * Ready-made texts for the user. The first few also go into the message when nothing works, so
   * the order in which they are added shows.
   */
  readonly #leftOut: string[] = [];
  #servers: Record<string, string> = {};
  /**
   * Keeps the sentence about hooks from being added again for each file that declares some.
   */
  #leavesOutHooks = false;

  constructor(
    marketplace: SavedMarketplace,
    listing: MarketplaceListing,
    source: CommunitySource,
    folder: PluginFolder,
  ) {
    this.#marketplace = marketplace;
    this.#listing = listing;
    this.#source = source;
    this.#folder = folder;
  }

  async run() {
    const folder = this.#folder;
    // Comes before the first load, so that a linked manifest is refused with its own message and
    // not taken for an invalid one.
    await this.#refuseLinkedManifests();
    // The usual places are loaded along with the manifests. Which other places the manifests name
    // is only known afterwards, and the second load below fetches those.
    await folder.load([
      codexManifest,
      claudeManifest,
      SERVERS_FILE,
      HOOKS_FILE,
      ...folder.skillFiles(''),
      ...folder.skillFiles('skills'),
      ...folder.markdownFiles('commands'),
    ]);
    this.#readManifests();
    // Either throws or notes the hooks as left out, so past this line any hooks found so far are
    // turned off by the Codex manifest.
    if (this.#hasHooks()) this.#leaveOutHooks();
    this.#refuseDependencies();
    const skills = this.#skillFiles();
    const { commands, inlineCommands } = this.#commandFiles();
    await folder.load([...skills, ...commands.map(({ path }) => path)]);
    // Skills go in before commands. As the first of a name is kept, a skill "lint" wins over a
    // command "lint".
    for (const path of skills) this.#addItem(path, this.#skillName(path), false);
    for (const { path, name } of commands) {
      this.#addItem(path, name ?? posix.basename(path).replace(/\.md$/i, ''), true);
    }
    await this.#readServers();
    this.#leaveOutOtherParts(inlineCommands);
    const serverCount = Object.keys(this.#servers).length;
    // The two lists are measured apart, not added up: 1500 items with 1500 left-out texts still
    // pass, and 1501 of either don't. Exactly 100 servers pass as well.
    if (Math.max(this.#items.size, this.#leftOut.length) > MAX_ITEMS || serverCount > MAX_SERVERS) {
      throw new CommunityPluginError('This plugin is too large.');
    }
    // Counts what was really added, so a plugin whose skill files are all empty is refused too.
    if (this.#items.size > 0 || serverCount > 0) return;
    throw new CommunityPluginError(
      this.#leftOut.length > 0
        ? `Nothing in this plugin works in Orvanteel yet. It has ${this.#leftOut.slice(0, MAX_NAMES).join(', ')}.`
        : 'This plugin has no skills, commands or servers.',
    );
  }

  async result(revision: string, tree: string): Promise<{ iconUrl?: string; entry: CommunityEntry }> {
    const listing = this.#listing;
    const texts = withOwnText(listing, this.#codex, this.#claude);
    const { name, publisher, description } = listingText(texts, this.#marketplace.repo);
    const manifest = this.#manifest;
    // Uses || so that a blank value in the manifest gives way to the one from the marketplace.
    const license = cleaned(manifest.license, 60) || cleaned(listing.declared.license, 60);
    const about = paragraphs(shownTexts(this.#codex).longDescription);
    const icon = await this.#readIcon();
    // Without a version in the manifest or the listing, the first seven digits of the commit's id
    // stand in for it.
    const entry: CommunityEntry = {
      id: listing.id,
      name,
      publisher,
      description,
      version: cleaned(manifest.version, 40) || cleaned(listing.declared.version, 40) || revision.slice(0, 7),
      source: `${gitHubOrigin()}/${this.#source.repo}`,
      revision,
      tree,
      skills: [],
      servers: this.#servers,
      channel: 'community',
      ...(texts.website && { links: { website: texts.website } }),
      community: {
        marketplace: this.#marketplace.repo,
        plugin: listing.plugin,
        path: this.#source.path,
        items: [...this.#items.values()],
        leftOut: this.#leftOut,
        ...(license && { license }),
        ...(about && { about }),
        ...(icon && { icon: icon.path }),
      },
    };
    return { ...(icon && { iconUrl: icon.url }), entry };
  }

  /**
   * Merged key by key and not deeper: when both manifests have "skills", only the Codex value is
   * seen here. Code that needs one tool's own value has to read #codex or #claude.
   */
  get #manifest(): Record<string, any> {
    return { ...this.#claude, ...this.#codex };
  }

  /** Some plugins write one file for both tools, and a link to it. */
  async #refuseLinkedManifests() {
    const folder = this.#folder;
    // A linked Claude manifest is always refused. A linked Codex manifest passes only when it
    // leads to the Claude one, which is then a file that can be read.
    const isUnreadable =
      folder.isLinked(claudeManifest) ||
      (folder.isLinked(codexManifest) && !(await folder.isLinkTo(codexManifest, claudeManifest)));
    if (isUnreadable) {
      throw new CommunityPluginError('This plugin’s settings file is a link, so Orvanteel can’t read it.');
    }
  }

  #readManifests() {
    const [codex, claude] = [codexManifest, claudeManifest].map(path => this.#folder.json(path));
    // Only one manifest has to be valid: the Claude one if it exists, else the Codex one. A broken
    // Codex manifest beside a good Claude manifest counts as empty, and a plugin with neither goes
    // on with its listing alone.
    const needed = this.#folder.has(claudeManifest) ? claudeManifest : codexManifest;
    if (this.#folder.has(needed) && !this.#folder.json(needed)) {
      throw new CommunityPluginError('This plugin’s settings file isn’t valid.');
    }
    this.#codex = countedCodexManifest(this.#listing, codex ?? {});
    this.#claude = claude ?? {};
  }

  /** What the plugin and its marketplace say of one of its parts. */
  #declared(key: string): unknown[] {
    // The manifest's values come before those of the marketplace. Blank ones are dropped, so
    // "commands": "" counts as not declared and the usual folder is used.
    return [...asList(this.#manifest[key]), ...asList(this.#listing.declared[key])].filter(isFilled);
  }

  #hasHooks() {
    const file = this.#folder.json(HOOKS_FILE);
    // What can't be read counts as hooks, be it a link here or invalid JSON below, since the user
    // couldn't be told what is missing.
    if (this.#folder.isLinked(HOOKS_FILE)) return true;
    if (this.#folder.has(HOOKS_FILE) && (!file || isFilled(hooksIn(file)))) return true;
    // The Claude manifest and the listing count even when the Codex manifest turns hooks off.
    // #leaveOutHooks then decides between a note and a refusal.
    const declared = [
      ...(this.#turnsHooksOff() ? [] : asList(this.#codex.hooks)),
      ...asList(this.#claude.hooks),
      ...asList(this.#listing.declared.hooks),
    ];
    return declared.some(isFilled);
  }

  /**
   * True for "hooks": {} and for "hooks": { "hooks": {} }. A missing key is no decision and gives
   * false, as does { "hooks": { "Stop": [1] } }, whose inner object is filled.
   */
  #turnsHooksOff() {
    const { hooks } = this.#codex;
    if (!isObject(hooks)) return false;
    const keys = Object.keys(hooks);
    return keys.length === 0 || (keys.length === 1 && isObject(hooks.hooks) && !isFilled(hooks.hooks));
  }

  #leaveOutHooks() {
    // Reached from the manifests and from the front matter of single files. Only an explicit empty
    // value in the Codex manifest lets the plugin through without its hooks.
    if (!this.#turnsHooksOff()) {
      throw new CommunityPluginError(
        'This plugin uses hooks, which Orvanteel doesn’t support yet. They can be safety checks, so it isn’t installed without them.',
      );
    }
    if (this.#leavesOutHooks) return;
    this.#leavesOutHooks = true;
    this.#leftOut.push('hooks, which can include safety checks (its author leaves them out in Codex too)');
  }

  #refuseDependencies() {
    // A dependency may be a plain name or an object with a name.
    const names = this.#declared('dependencies')
      .map(value => cleaned(isObject(value) ? value.name : value, 80))
      .filter(Boolean);
    if (names.length === 0) return;
    throw new CommunityPluginError(
      `This plugin needs other plugins to work (${names.slice(0, MAX_NAMES).join(', ')}), which Orvanteel doesn’t support yet.`,
    );
  }

  #skillFiles(): string[] {
    const folder = this.#folder;
    // Values that relativePath doesn't accept become empty lists, which flatMap drops.
    const [ofCodex, ofManifest, ofListing] = [this.#codex, this.#manifest, this.#listing.declared].map(
      ({ skills }) => asList(skills).flatMap(value => relativePath(value) ?? []),
    ) as [string[], string[], string[]];
    const declared = [...ofManifest, ...ofListing];
    // The marketplace shares out the skills of its one folder among its plugins.
    const isMarketplaceRoot =
      this.#source.path === '' && this.#source.repo.toLowerCase() === this.#marketplace.repo.toLowerCase();
    // Declared folders add to "skills" unless the Codex manifest names some, which then replace
    // everything. In the marketplace's own root folder the listing's folders replace it too, or
    // each plugin there would show the skills of all the others.
    let folders = ['skills', ...declared];
    if (ofCodex.length > 0) folders = ofCodex;
    else if (isMarketplaceRoot && ofListing.length > 0) folders = ofListing;
    // The inner set drops folders named twice, the outer one files that two folders both lead to.
    const files = new Set([...new Set(folders)].flatMap(path => folder.skillFiles(path)));
    // A plugin can be a single skill, with its file at the top. That counts only when no folder
    // gave a skill and none was declared.
    if (files.size === 0 && declared.length === 0 && folder.has('SKILL.md')) return ['SKILL.md'];
    return [...files];
  }

  #skillName(path: string): string {
    // "skills/pdf/SKILL.md" gives "pdf". A file at the top has no folder to be named after, so its
    // front matter or the plugin's name in the listing is used.
    if (path !== 'SKILL.md') return posix.basename(posix.dirname(path));
    return frontMatter(this.#folder.text(path) ?? '').get('name') || this.#listing.plugin;
  }

  #commandFiles() {
    const commands: MarkdownFile[] = [];
    const paths = new Set<string>();
    let inlineCommands = 0;
    const declared = this.#declared('commands');
    // Declared commands replace the usual folder; they don't add to it.
    for (const value of declared.length > 0 ? declared : ['commands']) {
      if (isObject(value)) {
        for (const [name, command] of Object.entries(value)) {
          // An object maps names to paths, or to objects with a source. { "lint": "./lint.md" } is
          // a named file, while an entry without a usable path has its text in the manifest and is
          // only counted.
          const path = relativePath(isObject(command) ? command.source : command);
          if (path) commands.push({ path, name });
          else inlineCommands++;
        }
        continue;
      }
      const path = relativePath(value);
      // Only whole paths are compared. When a folder and a file in it are both declared, the file
      // comes twice, and #addItem drops the second by its name.
      if (path === undefined || paths.has(path)) continue;
      paths.add(path);
      for (const file of this.#folder.markdownFiles(path)) commands.push({ path: file });
    }
    return { commands, inlineCommands };
  }

  /** Of several with the same name, the first is taken. */
  #addItem(file: string, name: string, isCommand: boolean) {
    const text = this.#folder.text(file);
    if (!text) return;
    // One file can stand for a great many commands, and be long.
    const top = this.#topByFile.get(file) ?? readTop(text);
    this.#topByFile.set(file, top);
    // Stands before the check for duplicates, so hooks count even in a file whose name is already
    // taken.
    if (top.hasHooks) this.#leaveOutHooks();
    const label = cleaned(name, 64);
    const key = label.toLowerCase();
    if (!label || this.#items.has(key)) return;
    const { description, ...flags } = top.described;
    this.#items.set(key, { name: label, file, description, ...(isCommand && { command: true }), ...flags });
  }

  async #readServers() {
    const folder = this.#folder;
    // A name declared again replaces the earlier server. The order is therefore the settings file,
    // then the manifest, then the marketplace, and the last one wins.
    const declared = new Map<string, unknown>();
    const declare = (value: Record<string, any> | undefined) => {
      // Takes both { "mcpServers": { "a": … } } and the bare { "a": … }.
      const servers = isObject(value?.mcpServers) ? value.mcpServers : (value ?? {});
      for (const [name, server] of Object.entries(servers)) declared.set(name, server);
    };
    if (folder.isLinked(SERVERS_FILE)) this.#leftOut.push('its server settings, which are a link');
    else declare(folder.json(SERVERS_FILE));
    const values = this.#declared('mcpServers');
    const fileOf = (value: unknown) =>
      typeof value === 'string' && /\.json$/i.test(value) ? relativePath(value) : undefined;
    // The named files must be loaded before the loop asks for their JSON.
    await folder.load(values.flatMap(value => fileOf(value) ?? []));
    const files = new Set<string>();
    for (const value of values) {
      const file = fileOf(value);
      if (isObject(value)) declare(value);
      else if (file) {
        // A file named twice is read once, so it can't override what was declared in between.
        if (!files.has(file)) declare(folder.json(file));
        files.add(file);
      } else this.#leftOut.push('a bundled server');
    }
    const { servers, leftOut } = readServers(declared);
    this.#servers = servers;
    for (const text of leftOut) this.#leftOut.push(text);
  }

  #leaveOutOtherParts(inlineCommands: number) {
    const folder = this.#folder;
    // Files are counted only when no agents are declared; otherwise the number is that of the
    // declarations.
    const agents = this.#declared('agents').length || folder.markdownFiles('agents').length;
    const isDeclared = (key: string) => this.#declared(key).length > 0;
    // Looks into both "experimental" objects separately, as the merged manifest and the listing
    // may each have one.
    const isTried = (key: string) =>
      [this.#manifest, this.#listing.declared].some(
        ({ experimental }) => isObject(experimental) && asList(experimental[key]).some(isFilled),
      );
    const parts: [found: boolean, text: string][] = [
      [agents > 0, agents === 1 ? '1 agent' : `${agents} agents`],
      [
        inlineCommands > 0,
        `${inlineCommands} command${inlineCommands === 1 ? '' : 's'} written in its settings file`,
      ],
      [folder.hasLinkIn('skills') || folder.hasLinkIn('commands'), 'skills or commands that are links'],
      [folder.has('.lsp.json') || isDeclared('lspServers'), 'language servers'],
      [folder.hasBelow('bin'), 'command-line programs'],
      [
        folder.has('monitors/monitors.json') || isDeclared('monitors') || isTried('monitors'),
        'background monitors',
      ],
      [folder.hasBelow('output-styles') || isDeclared('outputStyles'), 'output styles'],
      [folder.hasBelow('workflows', '.js') || isDeclared('workflows'), 'workflows'],
      [isDeclared('channels'), 'message channels'],
      [isFilled(this.#codex.apps), 'ChatGPT apps'],
      [isDeclared('userConfig'), 'settings it asks for'],
    ];
    this.#leftOut.push(...parts.filter(([found]) => found).map(([, text]) => text));
  }

  async #readIcon() {
    // Missing files are sorted out first, so that paths and images match by index. A failed read
    // gives no images, and the entry then goes without an icon.
    const paths = iconPaths(this.#codex).filter(path => this.#folder.has(path));
    // The plugin works without it.
    const images = await this.#folder.readBytes(paths).catch(() => []);
    const icons = paths.map((path, index) => ({ path, url: imageUrl(images[index]) }));
    // The first path with a usable image wins, in the order of iconPaths.
    return icons.find((icon): icon is { path: string; url: string } => icon.url !== undefined);
  }
}

/** What a skill or command says of itself in its first lines. */
function readTop(text: string) {
  const fields = frontMatter(text);
  // Compares in lower case, so "False" and "false" mean the same. A missing field is never set.
  const isSet = (field: string, value: string) => fields.get(field)?.toLowerCase() === value;
  const description = [fields.get('description'), fields.get('when_to_use')].filter(Boolean).join(' ');
  const described: Pick<CommunityItem, 'description' | 'agentOnly' | 'menuOnly'> = {
    description: shortened(cleaned(description, Infinity), 500),
    ...(isSet('user-invocable', 'false') && { agentOnly: true }),
    ...(isSet('disable-model-invocation', 'true') && { menuOnly: true }),
  };
  return { hasHooks: declaresHooks(text), described };
}

/**
 * Numbers, booleans and null are never filled, and neither is a string of spaces. An array counts
 * by its length alone, so [""] is filled.
 */
function isFilled(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0;
  if (isObject(value)) return Object.keys(value).length > 0;
  return typeof value === 'string' && value.trim() !== '';
}

/**
 * The hooks may sit under "hooks" or be the file itself. The description is taken out first, so
 * that a file with nothing else counts as empty.
 */
function hooksIn({ description, ...file }: Record<string, any>) {
  return 'hooks' in file ? file.hooks : file;
}

/**
 * Cleans each paragraph by itself, then puts one blank line between them: "A\n \nB" becomes
 * "A\n\nB". The joined text is cut again, since three paragraphs of 1000 characters come to 3004.
 */
function paragraphs(value: unknown): string {
  if (typeof value !== 'string') return '';
  const text = value
    .split(/\n\s*\n/)
    .map(paragraph => cleaned(paragraph, MAX_ABOUT_LENGTH))
    .filter(Boolean)
    .join('\n\n');
  return cutText(text, MAX_ABOUT_LENGTH);
}
