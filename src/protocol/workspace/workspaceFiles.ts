/** The contents of a file as the editor gets them. */
export interface FilePreview {
  /** Absolute. */
  path: string;
  /** To show: from the workspace on, or absolute for a file outside of it. */
  relativePath: string;
  /** The beginning of the file; empty for pictures. */
  content: string;
  truncated: boolean;
  binary: boolean;
  /** `dataUrl` is missing when the picture is too large to show. */
  image?: { mime: string; size: number; dataUrl?: string };
  readOnly?: true;
}

/** One row of a folder's listing. */
export interface WorkspaceEntry {
  name: string;
  /** Absolute. */
  path: string;
  /** From the workspace on, with "/" between the names. */
  relativePath: string;
  /** A link counts as a file, also one to a folder. */
  type: 'directory' | 'file';
}

export interface TextSearchResult {
  files: TextSearchFile[];
  /** The matching lines in `files`. */
  matchCount: number;
  fileCount: number;
  /** There are more matches than these. */
  truncated: boolean;
}

export interface TextSearchFile {
  relativePath: string;
  matches: TextSearchMatch[];
}

export interface TextSearchMatch extends LinePreview {
  /** From 1. */
  line: number;
}

export interface LinePreview {
  text: string;
  /** Start and end of what matched, in `text`. */
  ranges: [start: number, end: number][];
}

/** Tells that files of a workspace changed on disk. */
export interface WorkspaceChangeEvent {
  /** Which of the page's watches it is for. */
  watchId: string;
  /** As the page gave it. */
  workspaceRoot: string;
  /** Absolute. Those in the workspace lie below its real path, whatever links led there. */
  changedPaths: string[];
  /** More is being written, so a file that is missing may be about to come back. All is told again once things are quiet. */
  isUnderWay?: true;
  /** Whoever reads all changes of the repository was told before, or will be later, as many files change at once. */
  isForFilesOnly?: true;
  /** The folder was deleted, moved or replaced, or can't be watched any more. This watch tells nothing from now on. */
  isOver?: true;
}

/** A file found by its name. */
export interface QuickOpenHit {
  relativePath: string;
  name: string;
  /** Empty for a file at the top of the workspace. */
  directory: string;
}

/** What can be mentioned in a message. */
export interface MentionHits {
  /** Relative; those of folders end in "/". */
  paths: string[];
  /** Files may have come or gone since they were listed. */
  isOld: boolean;
}

/** Why a text isn't saved over a file that others have written to since it was read. */
export const OVERTAKEN_FILE =
  'This file was changed on disk meanwhile. Save it in its tab to choose which text to keep.';

/** Why a file outside the workspace can't be opened, where trying again another time won't help. */
export const EXTERNAL_FILE_REFUSALS = {
  gone: 'This file is no longer available.',
  unlinked: 'Open this file from its conversation link.',
};
