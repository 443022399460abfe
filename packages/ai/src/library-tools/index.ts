import * as cards from './cards.ts';
import * as collections from './collections.ts';
import type { AppToolDecl } from './decl.ts';
import * as looking from './looking.ts';
import * as relations from './relations.ts';
import * as sources from './sources.ts';

export { cardFields, partFields, placeFields } from './cards.ts';
export type { AppToolDecl } from './decl.ts';
export { defaultRelationsText } from './relations.ts';
export { IMPORT_EXT } from './sources.ts';

const DECLARED = [
  looking.state,
  looking.searchNotes,
  sources.listSources,
  sources.readSource,
  looking.findCards,
  looking.readCards,
  looking.mapOutline,
  relations.relations,
  looking.open,
  looking.screenshot,
  collections.createSet,
  sources.importSource,
  sources.sourceFolder,
  sources.moveSources,
  sources.renameSource,
  sources.deleteSources,
  collections.rename,
  collections.createMap,
  cards.addCards,
  cards.updateCard,
  cards.moveNode,
  cards.deleteNodes,
  relations.relate,
  relations.relationView,
  collections.undo,
  collections.redo,
] as const;

/** Every library tool, those that only look first. The page runs them under these names. */
export const APP_TOOL_DECLS: readonly AppToolDecl[] = DECLARED;
export type AppToolName = (typeof DECLARED)[number]['name'];

export const appToolDecl = (name: string): AppToolDecl | undefined => APP_TOOL_DECLS.find((decl) => decl.name === name);

const namesOf = (...decls: AppToolDecl[]): readonly string[] => decls.map(({ name }) => name);

/** With the relation tools, what the reading assistant gets beside its own card tools. */
export const SOURCE_TOOL_NAMES = namesOf(
  sources.listSources,
  sources.importSource,
  sources.sourceFolder,
  sources.moveSources,
  sources.renameSource,
  sources.deleteSources,
);

export const RELATION_TOOL_NAMES = namesOf(relations.relations, relations.relate, relations.relationView);

/** These act on what the user sees, or on the user's own last steps. */
export const NOT_FOR_BOT = namesOf(looking.open, looking.screenshot, collections.undo, collections.redo);

/** The library tools of a bot, or of a conversation that it started. */
export const appToolsForBots = (access: 'none' | 'read' | 'write' = 'read'): string[] =>
  access === 'none'
    ? []
    : APP_TOOL_DECLS.filter(({ write }) => !write || access === 'write').flatMap(({ name }) =>
        NOT_FOR_BOT.includes(name) ? [] : name,
      );
