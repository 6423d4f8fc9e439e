/*
 * Exercises the application's Git handling with randomly chosen actions and counts what goes
 * missing on the way. One User holds the whole state: the set of lines still expected to exist,
 * the conversations with their worktrees, a seeded number generator and a log for reports. `begin`
 * must come first, as it launches the application and builds the repositories; then each `act`
 * writes some lines, runs one weighted action and searches for the lines, and `endAll` restores
 * the worktrees for a last search. Actions go either through a shell or through `#ask`, which
 * calls the window's API. An action that gives lines up has to take them out of the set itself, or
 * the search reports them as lost.
 */
import { execFile, execFileSync } from 'node:child_process';
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { appendFile, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { OrvanteelDesktop } from '../src/protocol/bridge/desktopApi.ts';
import { launchApp, type RunningApp } from './driver.ts';
import { createScratchHome, deleteFolder, environmentOfHome } from './driver/scratchHome.ts';
import { openProject } from './openProject.ts';
import { startStandInService } from './service/standInService.ts';

/** A line that the user has written, which is found nowhere else. */
interface Line {
  /**
   * One character for each byte, with the newline at the end. The number between guillemets makes
   * it unique, and its closing mark keeps «1» from being found inside «12».
   */
  bytes: string;
  writtenTo: string;
  step: number;
}

interface WorktreeConversation {
  id: string;
  folder: string;
  /**
   * Set before the request to archive is sent, but cleared only after a restore was answered, so
   * after a kill it can be true for a worktree that is still in place.
   */
  isArchived: boolean;
}

type Request =
  | 'getGitChanges'
  | 'updateGitIndex'
  | 'discardGitChanges'
  | 'commitGitChanges'
  | 'syncGitBranch'
  | 'switchGitBranch'
  | 'createWorktreeSession'
  | 'saveSessionUiState'
  | 'deleteSession';

const FILES = [
  'a.txt',
  'docs/b.txt',
  'build/kept.txt',
  'new.txt',
  'docs/[id].txt',
  'ä ö.txt',
  'docs/deep/new.txt',
  '.env',
  'build/.env',
  'docs/.env',
  'nested/own.txt',
  'notes.nb',
];
/** Left out of git, as folders that tools make. */
const OWN_REPOSITORIES = ['node_modules/own', 'target/own'];
/** What the user does there with a file, which then isn't always found among the files. */
const WAYS_TO_KEEP = [
  'git add --force . && git commit -qm Mine',
  'git add --force . && git commit -qm Mine && rm own.txt',
  'git add --force . && git commit -qm Mine && git tag "$(git rev-parse HEAD)" && git reset -q --hard HEAD^',
  'git notes add --force -C "$(git hash-object -w own.txt)" && rm own.txt',
  'echo own.txt >>.git/info/exclude',
];
/**
 * Archived conversations count as well, so only deleting one makes room again.
 */
const MOST_WORKTREES = 5;

/**
 * A user who writes, stages, commits and throws away, an application that is closed and killed in between, and colleagues
 * who push. All that the application does goes through the requests of its window. After each step, every line that the user
 * has written and not given up must be in a file, in the index, in a commit, or where the window has said that it is.
 * Answers how many were lost.
 */
export async function workAtRandom(steps: number, seed: number): Promise<number> {
  const home = await createScratchHome();
  const service = await startStandInService();
  const user = new User(home, service.url, seed);
  try {
    await user.begin();
    for (let step = 1; step <= steps; step++) {
      await user.act(step);
      if (step % 100 === 0) console.log(`${step} steps, ${user.summary()}`);
    }
    await user.endAll();
    console.log(`Seed ${seed}: ${steps} steps, ${user.summary()}`);
    return user.lostCount;
  } finally {
    // The application has to be gone before its home is deleted. It is undefined when `begin`
    // failed before the launch.
    await user.app?.killAll();
    await service.close();
    await deleteFolder(home);
  }
}

class User {
  app: RunningApp | undefined;
  lostCount = 0;
  readonly #home: string;
  readonly #backendUrl: string;
  #project = '';
  readonly #worktrees: string;
  /**
   * The seed fixes the sequence of numbers, but not the whole run: how far an action has come when
   * the application is killed depends on timing.
   */
  #random: number;
  #env: NodeJS.ProcessEnv = {};
  #step = 0;
  /**
   * The lines that must still be found somewhere. One leaves the set when it is given up or once
   * it was reported as lost.
   */
  #lines = new Set<Line>();
  #written = 0;
  #kills = 0;
  #removals = 0;
  #conversations: WorktreeConversation[] = [];
  /**
   * Kept here because the list in the page starts empty with each launch, while a file put aside
   * may be looked at long after that.
   */
  readonly #notices = new Set<string>();
  readonly #log: string[] = [];
  /**
   * Git names an object by its content, so an entry never goes out of date and each text needs to
   * be read only once.
   */
  readonly #textByObject = new Map<string, string>();

  constructor(home: string, backendUrl: string, seed: number) {
    this.#home = home;
    this.#backendUrl = backendUrl;
    this.#worktrees = join(home, '.orvanteel', 'desktop', 'worktrees');
    // From a state of 0 the shifts in `#below` would yield nothing but 0, so seed 0 starts with 1
    // instead.
    this.#random = seed * 2654435761 || 1;
  }

  summary() {
    return `${this.#written} lines written, ${this.#lines.size} of them not given up, ${this.#kills} kills, ${this.#removals} worktrees removed, ${this.lostCount} lost`;
  }

  async begin() {
    this.#env = { ...process.env, ...(await environmentOfHome(this.#home)) };
    await this.#launch();
    this.#project = await openProject(this.app!, 'harbour', {
      'a.txt': 'One\n',
      '.gitattributes': '*.txt merge=union\n*.nb filter=outputs\n',
    });
    // The clean filter drops lines with OUTPUT before they reach the index, so such lines exist in
    // the working file alone. The union merge keeps both sides of a conflict in text files.
    // `nested` becomes a repository of its own only after the first commit, and `origin.git` and
    // `colleague` lie beside the project. The script counts on the first branch being called main.
    this.#sh(
      this.#project,
      `mkdir docs build nested; echo Two >docs/b.txt; echo Three >build/kept.txt
      printf '.env\nnode_modules/\ntarget/\n' >.gitignore
      git init -q; git config filter.outputs.clean 'LC_ALL=C sed /OUTPUT/d'; git add .; git commit -qm Start; git branch other
      git -C nested init -q
      git clone -q --bare . ../origin.git; git clone -q ../origin.git ../colleague
      git remote add origin ../origin.git; git fetch -q; git branch -q --set-upstream-to origin/main`,
    );
  }

  /** One step, and a look at everything. In some, the application is killed before it has ended. */
  async act(step: number) {
    this.#step = step;
    for (let count = this.#below(4); count > 0; count--) await this.#write();
    const [name, action] = this.#pick(this.#actions);
    this.#log.push(`${step} ${name}`);
    const isKilled = this.#chance(5);
    if (isKilled) {
      this.#kills++;
      // The action runs on while the timer does, so its rejection is caught here at once. It is
      // awaited after the kill, so that nothing of it still runs while the lock files are deleted
      // and the application is launched again.
      const acting = action().catch(() => {});
      await sleep(this.#below(500));
      await this.app!.killAll();
      await acting;
      this.#log.push('killed');
      // Git says so to whoever comes next, and the user deletes them.
      this.#sh(this.#project, `find .git -name '*.lock' -delete`);
      // The application removes it later, and until then git can't tell what is there.
      this.#sh(
        this.#project,
        `grep -lx '0*' .git/worktrees/*/HEAD | while read -r file; do rm -r "\${file%/*}"; done`,
      );
      await this.#launch();
    } else {
      await action();
    }
    await this.#lookForLines();
  }

  /** Everything that can be brought back must be there, and whole. */
  async endAll() {
    // This includes conversations that were never archived; for them the request changes nothing
    // here, but `#restore` still checks that their folder is a worktree.
    for (const conversation of this.#conversations) await this.#restore(conversation);
    this.#log.push('the end');
    await this.#lookForLines();
  }

  /**
   * The count is the weight of an action: they add up to 56, so archiving, with 6, comes up in
   * about 11 % of the steps. `act` calls `catch` on what an action returns, so each must return a
   * promise, which is why the synchronous `#takeOut` is wrapped.
   */
  readonly #actions: (readonly [string, () => Promise<unknown>])[] = [
    ...repeated(2, ['rename', () => this.#rename()] as const),
    ...repeated(1, ['delete a file', () => this.#deleteFile()] as const),
    ...repeated(4, ['stage', () => this.#updateIndex('stage')] as const),
    ...repeated(2, ['unstage', () => this.#updateIndex('unstage')] as const),
    ...repeated(4, ['discard', () => this.#discard(false)] as const),
    ...repeated(1, ['discard all', () => this.#discard(true)] as const),
    ...repeated(3, ['commit', () => this.#commit()] as const),
    ...repeated(4, ['pull', () => this.#sync('pull')] as const),
    ...repeated(2, ['push', () => this.#sync('push')] as const),
    ...repeated(3, ['colleague pushes', () => this.#colleaguePushes()] as const),
    ...repeated(2, ['merge', () => this.#merge()] as const),
    ...repeated(2, ['switch branch', () => this.#switchBranch()] as const),
    ...repeated(3, ['new worktree', () => this.#createWorktree()] as const),
    ...repeated(6, ['archive', () => this.#archive()] as const),
    ...repeated(5, ['restore', () => this.#restoreAny()] as const),
    ...repeated(1, ['delete conversation', () => this.#deleteConversation()] as const),
    ...repeated(2, ['write where a worktree was', () => this.#writeLate()] as const),
    ...repeated(1, ['hide changes', () => this.#hideChanges()] as const),
    ...repeated(2, ['take out of Git', async () => this.#takeOut()] as const),
    ...repeated(2, ['sparse checkout', () => this.#checkOutSome()] as const),
    ...repeated(2, ['own repository', () => this.#makeRepository()] as const),
    ...repeated(1, ['change the hook', () => this.#changeHook()] as const),
    ...repeated(1, ['restart', () => this.#restart()] as const),
  ];

  // ------------------------------------------------------------ what the user does in other programs

  async #write(folder = this.#pickFolder(), file = this.#pick(FILES)) {
    const path = join(folder, file);
    // Any bytes but the line's end, and a carriage return at some.
    const noise = Array.from({ length: this.#below(60) }, () => String.fromCharCode(this.#below(245) + 11));
    // Half of the lines for `notes.nb` are of the kind that the filter removes. Neither staging
    // nor committing keeps them, so the application must not replace the file without a word.
    const output = file.endsWith('.nb') && this.#chance(50) ? 'OUTPUT ' : '';
    const bytes = `«${++this.#written}» ${output}${noise.join('')}${this.#chance(30) ? '\r' : ''}`;
    try {
      await mkdir(dirname(path), { recursive: true });
      // Written as latin1, each character becomes one byte, most sequences of which are no valid
      // UTF-8. `textOf` reads them in the same way, so a changed encoding or line ending makes the
      // line count as missing.
      await appendFile(path, Buffer.from(`${bytes}\n`, 'latin1'));
    } catch {
      // A file is where the folder would be, or the other way round.
      return;
    }
    // Only after the append has succeeded, since a line that never reached the disk would be
    // reported as lost.
    this.#lines.add({ bytes: `${bytes}\n`, writtenTo: relative(this.#home, path), step: this.#step });
    this.#log.push(`   ${path}`);
  }

  async #rename() {
    const folder = this.#pickFolder();
    const [from, to] = [join(folder, this.#pick(FILES)), join(folder, this.#pick(FILES))];
    // Renaming onto an existing file would replace it, and its lines would seem to be lost by the
    // application.
    if (!existsSync(from) || existsSync(to)) return;
    await mkdir(dirname(to), { recursive: true }).catch(() => {});
    await rename(from, to).catch(() => {});
  }

  async #deleteFile() {
    const path = join(this.#pickFolder(), this.#pick(FILES));
    // Read before the file is gone. Its lines are given up even where a commit or another file
    // still has them, so they are no longer looked for at all.
    this.#giveUp(textOf(path));
    await rm(path, { force: true });
  }

  async #colleaguePushes() {
    const file = this.#pick(FILES.filter(each => !each.startsWith('nested') && !each.endsWith('.nb')));
    // When the pull fails, the merge is aborted and nothing is pushed in this step. The
    // colleague's lines aren't recorded, so nobody looks for them; they only make histories
    // diverge.
    this.#sh(
      join(this.#project, '..', 'colleague'),
      `git pull -q --no-rebase --no-edit || { git merge --abort; exit; }
      mkdir -p "$(dirname '${file}')"; echo "Theirs ${this.#step}" >>'${file}'
      git add --force '${file}'; git commit -qm Theirs; git push -q`,
    );
  }

  /** Sometimes it waits for the user's commit. To end that one would throw away what was staged since. */
  #merge() {
    const commit = this.#chance(40) ? '--no-commit --no-ff' : '--no-edit';
    // The chain ends with the first command that succeeds: with a merge already open nothing
    // happens, otherwise it pulls, and only a failed pull is aborted.
    return this.#inTerminal(
      this.#project,
      `git rev-parse -q --verify MERGE_HEAD || git pull -q --no-rebase ${commit} origin main || git merge --abort`,
    );
  }

  /** There, Git itself replaces ignored files, and in a sparse checkout others, too. */
  async #inTerminal(folder: string, script: string) {
    // Taken before the script runs, to be compared with what is there afterwards. A line that was
    // in the folder's files and is now neither there nor in any Git object in use was replaced by
    // the user's own command, so it is given up and not held against the application.
    const before = this.#textsBelow(folder);
    this.#sh(folder, script);
    const objects = (await this.#objectsInUse()).map(object => this.#textByObject.get(object));
    this.#giveUp(before, [this.#textsBelow(folder), ...objects].join(''));
  }

  /** The files stay where they are. */
  #takeOut() {
    this.#sh(this.#pickFolder(), `git rm -q --cached --force --sparse -- '${this.#pick(FILES)}'`);
  }

  #checkOutSome() {
    // Cone mode takes folders only, so the choice that names the file `a.txt` needs `--no-cone`.
    const command = this.#pick(['set docs', 'set build', 'set --no-cone a.txt docs', 'disable']);
    return this.#inTerminal(this.#pickFolder(), `git sparse-checkout ${command}`);
  }

  async #makeRepository() {
    const folder = join(this.#pickFolder(), this.#pick(OWN_REPOSITORIES));
    // Tools clone what they need, and nobody misses that.
    if (!existsSync(folder) && this.#chance(60))
      this.#sh(this.#project, `git clone -q ../origin.git ${folder}`);
    if (existsSync(folder) && this.#chance(40)) return;
    await this.#write(folder, 'own.txt');
    // Without `git init`, the commands would act on the repository of the project around this
    // folder. Each `rm` and the reset follow `&&`, so the file goes only once its line is stored
    // in a commit, a tagged commit or a note. In a repository with a single commit there is no
    // `HEAD^`, so the reset fails and the line simply stays.
    this.#sh(folder, `git init -q; ${this.#pick(WAYS_TO_KEEP)}`);
  }

  /** Something that still runs writes to the folder of a worktree that is gone. */
  async #writeLate() {
    const gone = this.#conversations.filter(({ folder }) => !existsSync(folder));
    // Writing creates the folder anew, but without `.git`. That is why `#folders` and `#restore`
    // look for `.git` and not for the folder.
    if (gone.length > 0) await this.#write(this.#pick(gone).folder, 'dist/late.txt');
  }

  async #hideChanges() {
    // `#folders` puts the project first, so this leaves the worktrees.
    const worktrees = this.#folders().slice(1);
    if (worktrees.length === 0) return;
    const folder = this.#pick(worktrees);
    // With either flag Git no longer reports changes to `a.txt`, so the line written next doesn't
    // show in its status and is lost if the worktree is removed on the strength of that.
    const flag = this.#pick(['assume-unchanged', 'skip-worktree']);
    this.#sh(folder, `git update-index --${flag} a.txt`);
    await this.#write(folder, 'a.txt');
  }

  async #changeHook() {
    const hook = join(this.#project, '.git', 'hooks', 'post-checkout');
    // The hooks of the project apply to its worktrees, too. The hook's exit status becomes that of
    // `git checkout` and `git switch`, which then seem to have failed although the files were
    // checked out.
    if (existsSync(hook)) await rm(hook);
    else await writeFile(hook, '#!/bin/sh\necho "git-lfs was not found" >&2\nexit 2\n', { mode: 0o755 });
  }

  // ------------------------------------------------------------ what the user does in the window

  async #updateIndex(action: 'stage' | 'unstage') {
    const workspaceRoot = this.#pickFolder();
    const changes = await this.#ask('getGitChanges', { workspaceRoot });
    // Empty when the request was refused. What is staged without further changes is the same in
    // the file, so only entries with both can hold lines in the index alone. These are given up
    // before the request, which replaces the index.
    const selected = this.#some(changes?.entries ?? []);
    for (const { relativePath, staged, unstaged } of selected) {
      // As with Git's own commands, the file counts as it is now, and not as it was staged before.
      if (staged && unstaged)
        this.#giveUp(this.#staged(workspaceRoot, relativePath), textOf(join(workspaceRoot, relativePath)));
    }
    const relativePaths = selected.map(entry => entry.relativePath);
    await this.#ask('updateGitIndex', { workspaceRoot, action, relativePaths });
  }

  async #discard(all: boolean) {
    const workspaceRoot = this.#pickFolder();
    const changes = await this.#ask('getGitChanges', { workspaceRoot });
    const entries = changes?.entries ?? [];
    const scope = this.#pick(['uncommitted', 'unstaged'] as const);
    // The scope decides what is offered and what is given up. If the file has «7» and «8» and the
    // index only «7», discarding what is unstaged gives up «8», while discarding what is
    // uncommitted gives up both.
    const offered = scope === 'unstaged' ? entries.filter(entry => entry.unstaged) : entries;
    const selected = all ? offered : this.#some(offered);
    for (const { relativePath, indexStatus, workTreeStatus } of selected) {
      // A repository of its own is no change to be discarded, and what is deleted in the index alone is no file.
      if (relativePath.endsWith('/') || indexStatus + workTreeStatus === 'D ') continue;
      const inFile = textOf(join(workspaceRoot, relativePath));
      // An untracked file has no version in the index.
      const inIndex = indexStatus === '?' ? '' : this.#staged(workspaceRoot, relativePath);
      if (scope === 'unstaged') this.#giveUp(inFile, inIndex);
      else this.#giveUp(inFile + inIndex);
    }
    this.#log.push(
      `   ${scope} in ${workspaceRoot}: ${selected.map(entry => entry.relativePath).join(', ')}`,
    );
    // The lines were read and given up beforehand, as they can't be read afterwards. If the
    // request is refused they stay given up, which makes the search milder but never raises a
    // false alarm. A running operation is passed on only when everything uncommitted goes.
    await this.#ask('discardGitChanges', {
      workspaceRoot,
      relativePaths: selected.filter(entry => !entry.isTakenOut).map(entry => entry.relativePath),
      takenOutPaths: selected.filter(entry => entry.isTakenOut).map(entry => entry.relativePath),
      scope,
      ending: all && scope === 'uncommitted' ? changes?.operation : undefined,
    });
  }

  async #commit() {
    const workspaceRoot = this.#pickFolder();
    const message = `Step ${this.#step}`;
    const changes = await this.#ask('getGitChanges', { workspaceRoot });
    // As if the others had been written after the user had looked.
    const listedPaths = this.#some(changes?.entries ?? []).map(entry => entry.relativePath);
    // No line is given up here, so whatever the application does with files that weren't listed,
    // their lines must still be found.
    await this.#ask('commitGitChanges', { workspaceRoot, message, stageAll: this.#chance(60), listedPaths });
  }

  #sync(action: 'pull' | 'push') {
    // Unlike the pull in a terminal, this one gives nothing up: a line that it replaces is a loss.
    return this.#ask('syncGitBranch', { workspaceRoot: this.#project, action });
  }

  async #switchBranch() {
    const before = outputsIn(this.#project);
    await this.#ask('switchGitBranch', {
      workspaceRoot: this.#project,
      branch: this.#pick(['main', 'other']),
    });
    // Only filtered lines that the switch has replaced are given up. If `notes.nb` had «3» OUTPUT
    // before and no longer has it, «3» goes; if it is still there, it remains expected.
    this.#giveUp(before, outputsIn(this.#project));
  }

  async #createWorktree() {
    if (this.#conversations.length >= MOST_WORKTREES) return;
    const session = await this.#ask('createWorktreeSession', {
      projectRoot: this.#project,
      baseBranch: this.#pick(['main', 'other']),
    });
    if (!session) return;
    this.#conversations.push({ id: session.id, folder: session.workspaceRoot, isArchived: false });
  }

  async #archive() {
    const open = this.#conversations.filter(({ isArchived }) => !isArchived);
    if (open.length === 0) return;
    // Nothing is given up when archiving, so the lines of a worktree that gets removed must live
    // on in Git or in other files.
    const conversation = this.#pick(open);
    conversation.isArchived = true;
    this.#log.push(`   ${conversation.folder}`);
    // Otherwise hardly any worktree would ever be removed.
    if (this.#chance(70))
      this.#sh(
        conversation.folder,
        'git add --all --force -- . ":!node_modules" ":!target"; git commit -qm "All of it"',
      );
    const archived = await this.#ask('saveSessionUiState', {
      sessionId: conversation.id,
      patch: { archived: true },
    });
    // Counted only when the request was answered, so a removal that a kill cut short is left out
    // of the summary.
    if (archived && !existsSync(conversation.folder)) this.#removals++;
  }

  async #restoreAny() {
    const archived = this.#conversations.filter(({ isArchived }) => isArchived);
    if (archived.length > 0) await this.#restore(this.#pick(archived));
  }

  async #restore(conversation: WorktreeConversation) {
    const { id, folder } = conversation;
    this.#log.push(`   ${folder}`);
    // Asked before the request, since the answer is wanted for the state before the restore.
    const wasGone = !existsSync(join(folder, '.git'));
    const restored = await this.#ask('saveSessionUiState', { sessionId: id, patch: { archived: false } });
    // The application was killed meanwhile.
    if (!restored) return;
    conversation.isArchived = false;
    // The first line is the top folder, which differs if Git finds only a repository further up.
    // After it, ` D a.txt` stands for a file that is in the index but missing from the folder.
    // That counts as a fault only if the worktree was gone before, since the user deletes files in
    // existing ones.
    const status = this.#sh(folder, 'git rev-parse --show-toplevel; git status --porcelain');
    if (!status.startsWith(`${folder}\n`)) this.#complain(`${folder} is no worktree`, status);
    else if (wasGone && / D /.test(status)) this.#complain(`${folder} has not come back whole`, status);
  }

  async #deleteConversation() {
    if (this.#conversations.length === 0) return;
    const conversation = this.#pick(this.#conversations);
    this.#conversations = this.#conversations.filter(each => each !== conversation);
    // The lines in its worktree aren't given up, so they have to outlast the conversation.
    await this.#ask('deleteSession', conversation.id);
  }

  async #restart() {
    await this.app!.close();
    await this.#launch();
  }

  async #launch() {
    this.app = await launchApp({ home: this.#home, backendUrl: this.#backendUrl });
    await this.app.evaluate(() => {
      // Each launch has a new page, so the listener has to be added again before any request is
      // sent.
      const notices: string[] = ((globalThis as any).heardNotices = []);
      (globalThis as any).orvanteelDesktop.onAuthNotice((notice: string) => notices.push(notice));
    });
  }

  /** Undefined when it was refused, or when the application ended meanwhile. */
  async #ask<Name extends Request>(
    request: Name,
    ...args: Parameters<OrvanteelDesktop[Name]>
  ): Promise<Awaited<ReturnType<OrvanteelDesktop[Name]>> | undefined> {
    try {
      // The function runs in the page and can't see variables from here, so the request and its
      // arguments are handed over.
      const { answer, error, notices } = await this.app!.evaluate(
        async ({ request, args }: { request: string; args: unknown[] }) => {
          const page = globalThis as any;
          // This is the array that the listener fills, so notices that arrive while the request
          // runs are in the answer as well.
          const notices = page.heardNotices;
          // A refusal is turned into a result with a message, so that the notices come back in
          // that case, too.
          return page.orvanteelDesktop[request](...args).then(
            (answer: unknown) => ({ answer, notices }),
            (error: Error) => ({ error: error.message, notices }),
          );
        },
        { request, args },
      );
      for (const notice of notices) this.#notices.add(notice);
      if (error) this.#log.push(`   ${error}`);
      return answer;
    } catch (error) {
      this.#log.push(`   ${(error as Error).message.slice(0, 100)}`);
      return undefined;
    }
  }

  // ------------------------------------------------------------ where the lines are

  async #lookForLines() {
    const files = this.#textsBelow(this.#project) + this.#textsBelow(this.#worktrees);
    // The files are searched first, because most lines are there and asking Git starts a process
    // for each object not yet read.
    const missing = [...this.#lines].filter(({ bytes }) => !files.includes(bytes));
    if (missing.length === 0) return;
    const objects = await this.#objectsInUse();
    for (const line of missing) {
      if (objects.some(object => this.#textByObject.get(object)!.includes(line.bytes))) continue;
      // Taken out, so that a loss is reported and counted once and not again after every later
      // step.
      this.#lines.delete(line);
      this.#complain(
        `Lost: line ${JSON.stringify(line.bytes.slice(0, 20))} of step ${line.step}`,
        line.writtenTo,
      );
    }
  }

  /** Of all files, but those that have been put aside without a word. */
  #textsBelow(folder: string): string {
    if (!existsSync(folder)) return '';
    let texts = '';
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      // What Git holds is searched through `#objectsInUse` instead, as its objects are compressed.
      if (entry.name === '.git') continue;
      // A path that ends in `.found` counts only if a notice has named it. After the first kill it
      // counts without one for the rest of the run, since a notice may have gone down with the
      // application.
      const isNamed =
        !path.endsWith('.found') || this.#kills > 0 || [...this.#notices].some(text => text.includes(path));
      if (!isNamed) this.#log.push(`   nobody was told of ${path}`);
      else texts += entry.isDirectory() ? this.#textsBelow(path) : textOf(path);
    }
    return texts;
  }

  /** Files of all commits that a branch, a worktree or the stash leads to, and of every index. */
  async #objectsInUse(): Promise<string[]> {
    // Read from the disk and not from the conversations, as a worktree can outlast its
    // conversation or be left by a kill before its session was answered.
    const worktrees = existsSync(this.#worktrees) ? readdirSync(this.#worktrees) : [];
    const folders = [this.#project, ...worktrees.map(name => join(this.#worktrees, name))];
    const own = folders.flatMap(folder => OWN_REPOSITORIES.map(name => join(folder, name)));
    // Worktrees share the objects of the project, so one listing covers them, while each
    // repository of its own needs another.
    const repositories = [this.#project, ...own.filter(folder => existsSync(join(folder, '.git')))];
    return (await Promise.all(repositories.map(folder => this.#objectsOf(folder)))).flat();
  }

  async #objectsOf(repository: string): Promise<string[]> {
    const run = promisify(execFile);
    const options = { cwd: repository, env: this.#env, maxBuffer: 1 << 30, encoding: 'latin1' as const };
    // Reflogs are not asked for, so a line in a commit that only a reflog leads to counts as lost.
    // A failure of Git isn't caught here, so that it isn't mistaken for lost lines.
    const listing = await run('git', ['rev-list', '--objects', '--all', '--indexed-objects'], options);
    // Only objects listed with a path are kept, which leaves out commits and top folders.
    // Subfolders remain, but their listings do no harm in the search.
    const objects = listing.stdout.split('\n').flatMap(line => /^(\w+) .+/.exec(line)?.[1] ?? []);
    for (const object of objects) {
      if (this.#textByObject.has(object)) continue;
      const { stdout } = await run('git', ['cat-file', '-p', object], options);
      this.#textByObject.set(object, stdout);
    }
    return objects;
  }

  #staged(folder: string, path: string): string {
    try {
      const options = { cwd: folder, env: this.#env, encoding: 'latin1', stdio: 'pipe' } as const;
      // Asks for the version in the index, relative to the folder. A path that isn't in it makes
      // Git fail, which counts as empty text.
      return execFileSync('git', ['show', `:./${path}`], options);
    } catch {
      return '';
    }
  }

  /** What the user throws away, but not what is in `kept` as well. */
  #giveUp(text: string, kept = '') {
    for (const line of this.#lines) {
      // Deleting the current entry doesn't disturb the iteration over a set. With an empty text
      // nothing is given up.
      if (text.includes(line.bytes) && !kept.includes(line.bytes)) this.#lines.delete(line);
    }
  }

  #complain(what: string, details: string) {
    // Worktrees that are broken or incomplete after a restore count here as well, not only lines.
    this.lostCount++;
    console.log(`${what} (${details.trim()}). The last steps:\n   ${this.#log.slice(-25).join('\n   ')}`);
  }

  // ------------------------------------------------------------ small things

  /** The project and its worktrees. */
  #folders(): string[] {
    const worktrees = this.#conversations.map(({ folder }) => folder);
    return [this.#project, ...worktrees.filter(folder => existsSync(join(folder, '.git')))];
  }

  #pickFolder() {
    // The project gets more than its 60 %, as it is among the folders of the second choice, too:
    // with two worktrees it is about 73 %.
    return this.#chance(60) ? this.#project : this.#pick(this.#folders());
  }

  #sh(folder: string, script: string): string {
    try {
      const options = { cwd: folder, env: this.#env, encoding: 'utf8', stdio: 'pipe' } as const;
      return execFileSync('/bin/sh', ['-c', script], options);
    } catch (error) {
      // A script that fails is part of the play, so its output up to then is returned and nothing
      // is thrown.
      return String((error as { stdout?: string }).stdout);
    }
  }

  #below(end: number): number {
    // Xorshift
    this.#random ^= this.#random << 13;
    this.#random ^= this.#random >>> 17;
    this.#random ^= this.#random << 5;
    return (this.#random >>> 0) % end;
  }

  #chance(percent: number) {
    return this.#below(100) < percent;
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[this.#below(items.length)]!;
  }

  #some<Item>(items: Item[]): Item[] {
    // Each item is drawn on its own, so the result keeps the order and may be empty.
    return items.filter(() => this.#chance(40));
  }
}

function repeated<Item>(count: number, item: Item): Item[] {
  return Array.from({ length: count }, () => item);
}

/** The lines that a filter keeps out of Git. They are no change to it, so it replaces the file. */
function outputsIn(folder: string): string {
  const lines = textOf(join(folder, 'notes.nb')).split('\n');
  // The newline is put back so that the text matches the recorded bytes. The empty piece after the
  // last newline has no OUTPUT and adds nothing.
  return lines.flatMap(line => (line.includes('OUTPUT') ? `${line}\n` : [])).join('');
}

/** One character for each byte. */
function textOf(path: string): string {
  // A missing path, a folder and a symbolic link all give empty text, so callers needn't check
  // first.
  return existsSync(path) && lstatSync(path).isFile() ? readFileSync(path, 'latin1') : '';
}
