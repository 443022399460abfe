/*
 * Builds the object that a page calls from a table of capabilities: an entry becomes a function
 * over the channel, a nested object, or nothing. makeGroup and makeEntry call each other to walk
 * the table, the place decides which restricted entries survive, and makeMember turns a leaf into
 * what the page gets.
 */
import {
  type Api,
  capabilities,
  type Features,
  type Group,
  type Ipc,
  type Member,
  type OnlyMember,
  type Place,
} from '@lumivane/core/capabilities';
import { sendOnly } from './bots.ts';
import { makers } from './computed.ts';
import { type Handler, subscribe } from './subscribe.ts';

/**
 * The capability object over a channel to the main process. `os` is the computer's system as Node names it; with
 * `remote` the page runs on a phone and gets only what makes sense there.
 */
export function makeApi(ipc: Ipc, os: string, features: Features = {}): Api {
  const place = (features.remote ? 'phone' : os) as Place;
  const made = makers(ipc, features);

  function makeMember(member: Member): unknown {
    switch (member.kind) {
      case 'request':
        // Arguments past the declared count are dropped: with `takes` of 1, a call with a name and
        // a click event sends the name alone.
        return (...args: unknown[]) => ipc.invoke(member.channel, ...args.slice(0, member.takes));
      case 'record':
        return (...args: unknown[]) =>
          ipc.invoke(member.channel, Object.fromEntries(member.fields.map((field, index) => [field, args[index]])));
      case 'event':
        return (handler: Handler) => {
          const unsubscribe = subscribe(ipc, { [member.channel]: handler });
          // Announced after subscribing, so that an answer finds its handler.
          if (member.announce) sendOnly(ipc, member.announce);
          return unsubscribe;
        };
      case 'events':
        return (handlers: Record<string, Handler | undefined>) =>
          subscribe(
            ipc,
            Object.fromEntries(Object.entries(member.channels).map(([name, channel]) => [channel, handlers[name]])),
          );
      case 'made':
        return made[member.name]();
    }
  }

  // A group may hold an entry called `kind`, but that is an object and not a string.
  const isMember = (entry: Member | OnlyMember | Group): entry is Member | OnlyMember => typeof entry.kind === 'string';

  function makeEntry(entry: Member | OnlyMember<Member | Group> | Group): unknown {
    if (!isMember(entry)) return makeGroup(entry);
    if (entry.kind !== 'only') return makeMember(entry);
    // Undefined marks an entry that this place lacks; makeGroup then leaves out its key.
    return entry.places.includes(place) ? makeEntry(entry.member) : undefined;
  }

  function makeGroup(group: Group): Record<string, unknown> {
    const entries = Object.entries(group).map(([name, entry]) => [name, makeEntry(entry)] as const);
    return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
  }

  const { agent, ...rest } = makeGroup(capabilities);
  // Spreading undefined adds nothing, so `agent` exists even where its group is left out.
  return { os, features, ...rest, agent: { readingDials: true, ...(agent as object) } } as unknown as Api;
}
