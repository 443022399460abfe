import type { BotId } from '@lumivane/core/bots';

interface Member {
  id: BotId;
  name: string;
}

/** Not the one of a mail address. */
const AT = /(?<![\w.+-])@/g;
const WORD = /^\w+(?:-\w+)*/;
const comparable = (name: string) => name.trim().toLowerCase();

/** Whether the text goes on with this name, and not with a longer word that only begins like it. */
const begins = (rest: string, name: string) =>
  rest.startsWith(name) && !(/\w$/.test(name) && /^\w/.test(rest.slice(name.length)));

/**
 * The members that a text addresses with `@`, in their own order. All of them when it names somebody who is not in the
 * group.
 */
export function mentionedMembers(members: readonly Member[], text: string): BotId[] {
  const named = members
    .map(({ id, name }) => ({ id, name: name.trim() }))
    .filter(({ name }) => name !== '')
    .sort((a, b) => b.name.length - a.name.length);
  const addressed = new Set<BotId>();
  for (const { index } of text.matchAll(AT)) {
    const rest = text.slice(index + 1);
    const match = named.find(({ name }) => begins(rest, name));
    const word = WORD.exec(rest)?.[0] ?? '';
    const exact = named.find(({ name }) => comparable(name) === comparable(word));
    const isStranger = !exact && word !== '' && word.length > (match?.name.length ?? 0);
    if (isStranger) return members.map(({ id }) => id);
    const found = exact ?? match;
    if (found) addressed.add(found.id);
  }
  return members.flatMap(({ id }) => (addressed.has(id) ? id : []));
}
