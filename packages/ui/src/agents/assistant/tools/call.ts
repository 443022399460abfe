import { draftLibrary } from '@lumivane/ai/reading-tools';
import type { ToolReply } from '@lumivane/core/channels';
import { mapKey } from '@lumivane/core/formats';
import type { EditOverlay } from '@lumivane/core/library';
import { proposalsOf, sessionOf } from '../../chat/index.ts';
import { type Args, library, resolveMapRef, textArg } from '../../library-tools/index.ts';

export interface CardToolCall {
  /** The conversation, and the collection that it belongs to. */
  key: string;
  set: string;
  args: Args;
}

export type CardTool = (call: CardToolCall) => string | ToolReply | Promise<string | ToolReply>;

/** The library with the conversation's proposals laid over it. */
export const draftFor = (key: string): EditOverlay => draftLibrary(library(), proposalsOf(key));

/**
 * The key of the map that a call names, else of the one that was open when the turn began, else of the collection's
 * first, which may itself be only proposed.
 */
export function mapKeyFor({ key, set, args }: CardToolCall, draft: EditOverlay): string | undefined {
  const maps = [...library().mapsOf(set), ...draft.allMaps().filter((map) => map.set === set)];
  if (textArg(args.map) && library().mapsOf(set).length > 0) return resolveMapRef(args.map, set, 'change');
  const map = maps.find((each) => mapKey(each) === sessionOf(key).mapKey) ?? maps[0];
  return map && mapKey(map);
}
