import type { ChatSession } from './types.ts';

/** How far a field travels: into the file and to other windows, to other windows only, or nowhere. */
const reach = {
  title: 'saved',
  created: 'saved',
  updated: 'saved',
  pinned: 'saved',
  archived: 'saved',
  project: 'saved',
  side: 'saved',
  parent: 'saved',
  sideBase: 'saved',
  engine: 'saved',
  vibeMode: 'saved',
  model: 'saved',
  effort: 'saved',
  perm: 'saved',
  ultra: 'saved',
  tiered: 'saved',
  ctxCap: 'saved',
  harness: 'saved',
  forkBase: 'saved',
  goal: 'saved',
  turnOpen: 'saved',
  workingCopy: 'saved',
  music: 'saved',
  connectors: 'saved',
  audio: 'saved',
  botOwner: 'saved',
  botTools: 'saved',
  botEditOnly: 'saved',
  botReadOnly: 'saved',
  botPrevPerm: 'saved',
  changed: 'saved',
  ops: 'saved',
  reviewReport: 'saved',
  queued: 'saved',
  stopped: 'saved',
  held: 'saved',
  messages: 'saved',

  auto: 'mirrored',
  autoRun: 'mirrored',
  running: 'mirrored',
  reconnecting: 'mirrored',
  extensions: 'mirrored',
  turnMarker: 'mirrored',
  queuePaused: 'mirrored',
  interrupted: 'mirrored',
  harnessCtx: 'mirrored',
  actualModel: 'mirrored',
  limits: 'mirrored',
  bg: 'mirrored',
  privacy: 'mirrored',
  sharedRoot: 'mirrored',
  noCheckpoint: 'mirrored',
  otherFields: 'mirrored',

  chatId: 'page',
  loaded: 'page',
  autoTitle: 'page',
  restore: 'page',
  restoreAttachments: 'page',
  mapKey: 'page',
  wantsCopy: 'page',
  // The main process tells every window of these two.
  wake: 'page',
  loop: 'page',
} as const satisfies Record<keyof ChatSession, 'saved' | 'mirrored' | 'page'>;

export type Field = keyof ChatSession;

const fields = Object.keys(reach) as Field[];

/** In the order in which they stand in the file: the short ones first. */
export const SAVED_FIELDS = fields.filter((field) => reach[field] === 'saved');
export const MIRRORED_FIELDS = fields.filter((field) => reach[field] !== 'page');

export const isSavedField = (field: Field): boolean => reach[field] === 'saved';

/** Absent and null values come as `undefined`, so that the result clears them in a patch. */
export const pickFields = (source: object, names: readonly Field[]): Partial<ChatSession> =>
  Object.fromEntries(names.map((name) => [name, (source as Record<string, unknown>)[name] ?? undefined]));
