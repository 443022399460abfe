/*
 * Joins the groups of verbs into two tables, one for users and one for agents, and runs requests
 * against them. libraryMethods publishes the names in the users' table; answerOf then chooses the
 * table by who is asking, cleans an agent's arguments, finds the song and translates errors into
 * replies.
 */
import { cleanLibraryArgs, type LibraryReply, type LibraryRequest, USER_ONLY_COMMANDS } from '@lumivane/core/music';
import { type Call, type Context, isAgent, type Methods } from '../../engine/index.ts';
import { errorOf, Refused } from '../refused.ts';
import { type Handlers, Host, type Verbs } from './host.ts';
import { installVerbs } from './install.ts';
import { placeVerbs } from './places.ts';
import { recogniseVerbs } from './recognise.ts';
import { proposals, requestVerbs } from './requests.ts';
import { shelfVerbs } from './shelf.ts';
import { songVerbs } from './song.ts';
import { upkeepVerbs } from './upkeep.ts';

export { Host };

/** What can be asked of the library. */
export interface LibraryHandlers {
  users: Handlers;
  /** Questions and proposals. */
  agents: Verbs;
  locationIds(): Promise<string[]>;
}

/** Beside those that any host of a library keeps from agents. */
const ALSO_USER_ONLY = new Set(['subscribe', 'forgetFingerprint', 'restoreFingerprint']);

export function libraryVerbs(host: Host): LibraryHandlers {
  const users: Handlers = {
    subscribe: () => ({ subscribed: true }),
    ...shelfVerbs(host),
    ...placeVerbs(host),
    ...recogniseVerbs(host),
    ...songVerbs(host),
    ...installVerbs(host),
    ...upkeepVerbs(host),
    ...requestVerbs(host),
  };
  // Agents get the very functions that users get, apart from those that either set reserves for
  // users.
  const questions = Object.entries(users).filter(
    ([verb]) => !USER_ONLY_COMMANDS.has(verb) && !ALSO_USER_ONLY.has(verb),
  );
  // The proposals are spread last, so where a name is in both, an agent's request reaches the
  // proposal and not the user's function.
  return {
    users,
    agents: { ...Object.fromEntries(questions), ...proposals(host) },
    locationIds: async () => (await host.locations.all()).map(({ id }) => id),
  };
}

/** Runs a verb; what it refuses is an answer. */
export async function answerOf(
  context: Context,
  { users, agents, locationIds }: LibraryHandlers,
  verb: string,
  { args = {}, project, actor = 'human' }: LibraryRequest,
  call: Call,
): Promise<LibraryReply> {
  try {
    // Asks the users' table first, so an unknown verb is 'unsupported' for everybody, and
    // 'needs_user' is left for verbs that exist but are closed to agents.
    if (!Object.hasOwn(users, verb)) throw new Refused('unsupported', verb);
    const verbs = isAgent(actor) ? agents : (users as Verbs);
    if (!Object.hasOwn(verbs, verb)) throw new Refused('needs_user', verb);
    // The ids are read for each request of an agent, so the cleaning knows the locations as they
    // are now.
    const given = isAgent(actor) ? cleanLibraryArgs('tessik_library', args, await locationIds()) : args;
    const song = project === undefined ? undefined : context.songs.get(project);
    return { ok: true, result: await verbs[verb](given, call, song) };
  } catch (error) {
    // An aborted call ends as an abort and is not turned into a refusal.
    call.signal.throwIfAborted();
    const refusal = errorOf(error, context.lang());
    // What errorOf cannot put into words is thrown on instead of being answered.
    if (!refusal) throw error;
    return { ok: false, error: refusal };
  }
}

export const libraryMethods = (context: Context, verbs: LibraryHandlers): Methods =>
  Object.fromEntries(
    Object.keys(verbs.users).map((verb) => [
      `library.${verb}`,
      (request: LibraryRequest, call: Call) => answerOf(context, verbs, verb, request, call),
    ]),
  );
