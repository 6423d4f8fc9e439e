/** A tab of the panel beside the chat, as it is kept with the conversation. */
export type StoredWorkbenchTab = { id: string; title: string } & (
  | { kind: 'files' | 'changes'; workspaceRoot: string; workspaceName: string }
  | {
      kind: 'file';
      workspaceRoot: string;
      workspaceName: string;
      relativePath: string;
      mode: 'preview' | 'source';
      /** Absolute path of a file outside the workspace. */
      externalPath?: string;
    }
  | { kind: 'browser'; url: string; isolatedSession?: true }
  | { kind: 'terminal'; terminalId: string }
  | { kind: 'side-chat' }
);

export interface WorkbenchState {
  visible: boolean;
  /** Empty when no tab is active. */
  activeTabId: string;
  explorerVisible: boolean;
  tabs: StoredWorkbenchTab[];
}
