import type { PageRect } from '@lumivane/core/formats';
import type { EditOverlay, UndoStep, Vault } from '@lumivane/core/library';
import type { Platform } from '../../kit/platform/index.ts';

export type AppMode = 'reading' | 'zarize' | 'browser' | 'bot' | 'music';
/** A mode's overview, or in reading mode an open set. */
export type Screen = 'library' | 'set';
/** Source only, source beside map, map only, notes. */
export type ReadingView = 'read' | 'split' | 'map' | 'note';

/** A place in a source: a page of a PDF, a quoted text in a section of a document, or a second of a film or sound. */
export type SourcePlace =
  | { page: number; rects?: PageRect[]; quote?: string }
  | { section: string | number; quote: string; near?: string[] }
  | { t: number };

/** What the readers should show. `nonce` is new for every request, so that a repeated one counts too. */
export type NavTarget = { nonce: number } & (
  | {
      card: string;
      /** The user has just been told that another source opens than the card’s own. */
      isTold?: boolean;
    }
  | {
      source: string;
      page?: number;
      rects?: PageRect[];
      section?: string | number;
      quote?: string;
      /** Texts that stand near the quote. They tell which place is meant when it occurs more than once. */
      near?: string[];
      t?: number;
    }
);

/** Asks the map to bring a node into view. */
export interface Reveal {
  node: string;
  nonce: number;
  zoom?: true;
}

export interface UndoConflict {
  redo: boolean;
  /** The step's label; may be empty. */
  label: string;
  /** Display names of the changed items. */
  names: string[];
}

export interface AppFields {
  platform: Platform | null;
  vault: Vault | null;
  /** Display name of the library. */
  vaultName: string;
  /** Rises with every change of the library that views must follow. */
  rev: number;
  /** Why the library could not be opened. */
  loadError: string | null;

  mode: AppMode;
  screen: Screen;
  /** Id of the open set. */
  set: string | null;
  /** Library path of the open source. */
  source: string | null;
  /** Counted from 1. */
  page: number;
  pageCount: number;
  /** Key of the open map: set id, slash, map id. */
  map: string | null;
  view: ReadingView;
  navTarget: NavTarget | null;

  /** Id of the selected map node. */
  node: string | null;
  /** Key of the selected card. */
  card: string | null;
  /** Id of the map node whose title is being edited. */
  editing: string | null;
  reveal: Reveal | null;
  /** Ids of the multi-selection. */
  multi: string[];
  tagFilter: string | null;
  colorFilter: string[];
  /** Keys of the cards whose text is being recognised. */
  ocrPending: string[];

  practice: null | 'rank' | 'feed';
  /** The practice feed covers all sets. */
  feedAll: boolean;
  sidebarOpen: boolean;
  inspectorOpen: boolean;
  /** `card`, `ai` or another tab's id. */
  inspectorTab: string;
  searchOpen: boolean;
  settingsOpen: boolean;
  /** The settings page that shows; null for the first one, or in the narrow layout for the list of them. */
  settingsPage: string | null;
  /** An open bot's settings panel. */
  botSettings: Record<string, unknown> | null;
  /** The top bar is hidden. */
  immersive: boolean;
  undoConflict: UndoConflict | null;
  /** The passing message; `nonce` tells a repeated text from the same one. */
  toast: { text: string; nonce: number; undo?: () => Promise<unknown>; stop?: () => void } | null;

  codingOn: boolean;
  musicOn: boolean;
  /** Music can be used on this platform. */
  musicOk: boolean;
}

export interface AppActions {
  /** Opens the window's library; never rejects, a failure stands in `loadError`. */
  init(platform: Platform): Promise<void>;
  patch(fields: Partial<AppFields>): void;
  openSet(set: string): void;
  /** Opens a source of the open set at its first page. */
  openSource(source: string): void;
  goLibrary(): void;
  selectCard(card: string | null): void;
  selectNode(node: string | null): void;
  /** Selects the card in its map and brings it into view. */
  focusCard(card: string): void;
  /** Shows the card's place in its source. */
  jumpTo(card: string): void;
  jumpToPlace(set: string, source: string, place: SourcePlace): void;
  /** With `undo`, it offers to take back what it tells of, wherever the user is by then. */
  showToast(text: string, undo?: () => Promise<unknown>): void;
  /**
   * One labelled, undoable change of the library; gives the mutator's result. When `mergeWith` accepts the previous
   * step, the change is folded into it.
   */
  edit<T>(label: string, mutator: (overlay: EditOverlay) => T, mergeWith?: (previous: UndoStep) => boolean): Promise<T>;
  /** Asks for another library folder and opens it. */
  chooseVault(): Promise<void>;
  resolveUndoConflict(answer: ConflictAnswer): void;
}

/** Leave everything, drop the step and keep the other window's change, or undo all the same. */
export type ConflictAnswer = 'cancel' | 'skip' | 'force';

export type AppState = AppFields & AppActions;
