import { cleanLibraryArgs, type LibraryReply, type LibraryRequest, USER_ONLY_COMMANDS } from '@lumivane/core/music';
import { type Call, type Context, isAgent, type Methods } from '../../engine/index.ts';
import { errorOf, Refused } from '../refused.ts';
import { Host, type Verbs } from './host.ts';
import { installVerbs } from './install.ts';
import { placeVerbs } from './places.ts';
import { recogniseVerbs } from './recognise.ts';
import { shelfVerbs } from './shelf.ts';
import { songVerbs } from './song.ts';
import { upkeepVerbs } from './upkeep.ts';

export { Host, type Verbs };

export function libraryVerbs(host: Host): Verbs {
  return {
    subscribe: () => ({ subscribed: true }),
    ...shelfVerbs(host),
    ...placeVerbs(host),
    ...recogniseVerbs(host),
    ...songVerbs(host),
    ...installVerbs(host),
    ...upkeepVerbs(host),
  };
}

/** Runs a verb; what it refuses is an answer. */
export async function answerOf(
  context: Context,
  verbs: Verbs,
  verb: string,
  { args = {}, project, actor = 'human' }: LibraryRequest,
  call: Call,
): Promise<LibraryReply> {
  try {
    const run = Object.hasOwn(verbs, verb) ? verbs[verb] : undefined;
    if (!run) throw new Refused('unsupported', verb);
    if (isAgent(actor) && (USER_ONLY_COMMANDS.has(verb) || verb === 'subscribe')) throw new Refused('needs_user', verb);
    const given = isAgent(actor) ? cleanLibraryArgs('tessik_library', args) : args;
    const song = project === undefined ? undefined : context.songs.get(project);
    return { ok: true, result: await run(given, call, song) };
  } catch (error) {
    call.signal.throwIfAborted();
    const refusal = errorOf(error);
    if (!refusal) throw error;
    return { ok: false, error: refusal };
  }
}

export const libraryMethods = (context: Context, verbs: Verbs): Methods =>
  Object.fromEntries(
    Object.keys(verbs).map((verb) => [
      `library.${verb}`,
      (request: LibraryRequest, call: Call) => answerOf(context, verbs, verb, request, call),
    ]),
  );
