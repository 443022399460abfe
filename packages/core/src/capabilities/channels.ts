import type { Group, Member, OnlyMember } from './describe.ts';
import { capabilities } from './table.ts';

type Entry = Member | OnlyMember<Member | Group> | Group;

function collect(entry: Entry): string[] {
  if (typeof entry.kind !== 'string') return Object.values(entry as Group).flatMap(collect);
  const member = entry as Member | OnlyMember<Member | Group>;
  switch (member.kind) {
    case 'only':
      return collect(member.member);
    case 'request':
    case 'record':
      return [member.channel];
    case 'made':
      return [...member.channels];
    case 'event':
      return member.announce ? [member.announce] : [];
    case 'events':
      return [];
  }
}

/** Every request channel that a page's capability object may use, so that the main process can name those without a handler. */
export const requestChannels = (): string[] => [...new Set(collect(capabilities))];
