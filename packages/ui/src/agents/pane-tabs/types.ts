export interface PaneTab {
  id: string;
  kind: string;
  /** What it shows: a path, a map key, a session key. Absent while the user still has to choose. */
  arg?: string;
  /** The label where its kind knows no better one. */
  title?: string;
  /** Which of its views shows, such as a file's `diff`. */
  view?: string;
  /** The latest request that opened it, with the task or node to show. It does not outlast the page. */
  request?: { nonce: number; target?: string };
}

/** One conversation's side pane. */
export interface ChatPane {
  tabs: PaneTab[];
  /** Id of the active tab. */
  active?: string;
  shows: 'overview' | 'tabs';
  open: boolean;
}

export interface OpenOptions {
  /** By default the conversation on screen. A side chat stands for its main chat. */
  chatKey?: string;
  /** False only prepares the tab. */
  focus?: boolean;
  /** `agent` for what the user did not ask for: it leaves a pane alone that was collapsed during the turn. */
  from?: 'agent';
}
