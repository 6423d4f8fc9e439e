/*
 * Previews of saved pictures are read by path and merged into copies of the rows; the rows
 * themselves stay as they are. After a render an effect asks for the paths that are new. When no
 * read is left pending, the version grows and the subscribers are told, and the next render gets
 * rows whose picture entries carry `previewUri`. A row without a preview keeps its identity, so
 * memoized components needn't draw it again.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { Off } from '../../../protocol/values/off.ts';
import { isObject } from '../../../protocol/values/values.ts';
import type { McpToolRow, TranscriptRow } from '../../rows/types.ts';

/** The lists of a result that can name pictures. */
const LISTS = ['content', 'contents', 'savedFiles'];

/** The same rows, where the pictures that MCP tools have saved carry small previews as soon as these are read. */
export function useMcpImagePreviews(rows: TranscriptRow[], conversationId: string): TranscriptRow[] {
  return useRowsWithPreviews(rows, useImagePreviews(conversationId));
}

/** For several lists of one conversation's rows. */
export function useImagePreviews(conversationId: string): ImagePreviews {
  // Another conversation gets a store of its own, as the same relative path may name another
  // picture there.
  return useMemo(
    () =>
      new ImagePreviews(relativePath =>
        orvanteelDesktop.readMcpImagePreview({ sessionId: conversationId, relativePath }),
      ),
    [conversationId],
  );
}

export function useRowsWithPreviews(rows: TranscriptRow[], previews: ImagePreviews): TranscriptRow[] {
  const version = useSyncExternalStore(previews.subscribe, previews.version);
  useEffect(() => previews.read(rows), [previews, rows]);
  // The store changes in place, so it is the version that makes this run again.
  return useMemo(() => previews.addTo(rows, version), [previews, rows, version]);
}

/** The previews of one conversation's pictures. None is asked for twice, also when there is none. */
export class ImagePreviews {
  readonly #read: (path: string) => Promise<string>;
  readonly #pending = new Set<string>();
  /** Data URLs; empty for a picture that can't be read. */
  readonly #previews = new Map<string, string>();
  readonly #listeners = new Set<() => void>();
  #version = 0;
  #rowsWithPreviews = new WeakMap<McpToolRow, McpToolRow>();

  constructor(read: (path: string) => Promise<string>) {
    this.#read = read;
  }

  /** Grows when there is something new to show. */
  readonly version = () => this.#version;

  /**
   * An arrow function in a field, because React calls it without its object and would subscribe
   * anew if it got another function with each render.
   */
  readonly subscribe = (fn: () => void): Off => {
    this.#listeners.add(fn);
    return () => this.#listeners.delete(fn);
  };

  read(rows: TranscriptRow[]) {
    for (const row of rows) {
      if (!isMcpRow(row)) continue;
      for (const path of picturePathsOf(row))
        if (!this.#previews.has(path) && !this.#pending.has(path)) void this.#readOnce(path);
    }
  }

  addTo(rows: TranscriptRow[], version = this.#version): TranscriptRow[] {
    if (version === 0) return rows;
    let changed = false;
    const shown = rows.map(row => {
      const withPreviews = isMcpRow(row) ? this.#addToRow(row) : row;
      changed ||= withPreviews !== row;
      return withPreviews;
    });
    return changed ? shown : rows;
  }

  /**
   * The path is pending before the first await, so a second row with it in the same loop doesn't
   * ask again. With a and b under way, a's answer only goes into the map; b's empties the set and
   * raises the version from 0 to 1. A failed read is stored as empty and counts as known.
   */
  async #readOnce(path: string) {
    this.#pending.add(path);
    const preview = await this.#read(path).catch(() => '');
    this.#previews.set(path, preview);
    this.#pending.delete(path);
    // Those that were asked for together show together.
    if (this.#pending.size > 0) return;
    this.#version++;
    // Copies made earlier lack the new previews, so they must go before the listeners ask for
    // rows.
    this.#rowsWithPreviews = new WeakMap();
    for (const listener of this.#listeners) listener();
  }

  #addToRow(row: McpToolRow): McpToolRow {
    const known = this.#rowsWithPreviews.get(row);
    if (known) return known;
    const hasPreview = picturePathsOf(row).some(path => this.#previews.get(path));
    const shown = hasPreview ? { ...row, result: this.#addToResult(row.result!) } : row;
    this.#rowsWithPreviews.set(row, shown);
    return shown;
  }

  #addToResult(result: Record<string, any>) {
    const added = { ...result };
    for (const list of LISTS) {
      if (!Array.isArray(result[list])) continue;
      added[list] = result[list].map((entry: unknown) => {
        const previewUri = this.#previews.get(picturePathOf(entry));
        return previewUri ? { ...(entry as object), previewUri } : entry;
      });
    }
    return added;
  }
}

function isMcpRow(row: TranscriptRow): row is McpToolRow {
  return row.type === 'tool_card' && row.tool === 'mcp_tool';
}

/**
 * Paths are found once per row object: a result changed in place would keep its old ones, so a new
 * result needs a new row.
 */
const pathsByRow = new WeakMap<McpToolRow, string[]>();

function picturePathsOf(row: McpToolRow): string[] {
  let paths = pathsByRow.get(row);
  if (!paths) {
    const entries = LISTS.flatMap(list => (Array.isArray(row.result?.[list]) ? row.result[list] : []));
    paths = [...new Set(entries.map(picturePathOf).filter(Boolean))];
    pathsByRow.set(row, paths);
  }
  return paths;
}

function picturePathOf(entry: unknown): string {
  if (!isObject(entry)) return '';
  const isPicture =
    entry.type === 'image' || (typeof entry.mimeType === 'string' && entry.mimeType.startsWith('image/'));
  const path = entry.filePath || entry.path;
  return isPicture && typeof path === 'string' ? path : '';
}
