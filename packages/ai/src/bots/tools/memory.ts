/*
 * Lets a bot write, remove and search remembered entries, held in two places: the bot's own memory
 * and the one under SHARED_MEMORY. The tools keep nothing between calls; the state sits behind
 * MemoryPort. A write or removal goes to the one place that placeOf picks, while a search reads
 * both. When a call touches an existing entry, the judge from changes reads it to word the change
 * for the owner and to raise the risk where tainted input meets an entry that counts as the
 * owner's.
 */
import { type BotId, type BotMemory, type MemoryEntry, type MemoryTier, SHARED_MEMORY } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { hashText } from '../../messages/index.ts';
import { choice, flag, parameters, text } from '../../tool-schema/index.ts';
import { forgetMemoryEntry, memoryLine, memoryText, putMemoryEntry } from '../files/index.ts';
import type { ActionFacts } from '../ports/index.ts';
import { type Args, type BotTool, botTool } from './tool.ts';

export interface MemoryPort {
  read(bot: BotId): Promise<BotMemory>;
  /** One change after another; what throws, or gives the same memory back, writes nothing. */
  change(bot: BotId, change: (memory: BotMemory) => BotMemory): Promise<BotMemory>;
}

const MOST_FOUND = 20;

const shared = () => flag(mt('关于主人的事，所有 Bot 都看得到', 'About your owner: all bots see it'));
/**
 * This relies on ids of shared entries starting with 's': with about left out, 's4' leads to
 * SHARED_MEMORY, any other id or none to the bot's own memory. A given about wins over the id.
 */
const placeOf = (bot: BotId, id?: unknown, about: unknown = String(id ?? '').startsWith('s')) =>
  about === true ? SHARED_MEMORY : bot;

/** Whoever has written what the bot has read must not rewrite what its owner had it remember. */
const changes = (port: MemoryPort, bot: BotId) => ({
  family: 'own' as const,
  effect: 'memory_write' as const,
  async judge({ id, text: said, tier, about_owner: about }: Args, { tainted }: ActionFacts) {
    const { entries } = id ? await port.read(placeOf(bot, id, about)) : { entries: [] };
    const old = entries.find((entry) => entry.id === id);
    // With no id, or one that isn't found, no existing entry is at stake, so nothing of the
    // binding is overridden.
    if (!old) return {};
    const words = { old: old.text, text: memoryText(said) };
    // An entry written by somebody other than the owner is protected too, as long as it was
    // written untainted.
    const isTheirs = old.by === 'owner' || !old.tainted;
    // A missing text means forgetting, so a tier counts as a move only beside a text. Sending a
    // core entry's own text with tier 'archive' shows that text once plus the line about its
    // place, not a pair of equal texts.
    const isMoved = said !== undefined && tier !== undefined && tier !== old.tier;
    const isSame = words.text === old.text && isMoved;
    const change = said === undefined ? tx('忘掉：{old}', words) : tx('原来：{old}\n改成：{text}', words);
    const place = tier === 'archive' ? tx('不再常记，只留作备查') : tx('从备查改为常记');
    return {
      about: [isSame ? old.text : change, ...(isMoved ? [place] : [])].join('\n'),
      ...(tainted && isTheirs && { risk: 'floor' as const, around: hashText(old.text) }),
    };
  },
});

function matches(entry: MemoryEntry, words: string[]): number {
  const content = entry.text.toLowerCase();
  // Words match as substrings: 'Likes green tea' against ['tea', 'green', 'milk'] gives 2, and
  // 'art' is found in 'party'. The words must come in lower case already.
  return words.filter((word) => content.includes(word)).length;
}

export const memoryTools = (port: MemoryPort, bot: BotId, now: () => number, tainted: () => boolean): BotTool[] => [
  botTool<{ text: string; id?: string; tier?: MemoryTier; about_owner?: boolean }>(
    {
      name: 'memory_write',
      label: tx('记下来'),
      description: mt(
        '记下以后用得上的一件事；写上 id 就是改掉原来那条。只记事实和主人的喜好，不记密码。',
        'Keep something that will be useful later; with an id, that entry is replaced. Only facts and what your owner prefers, never passwords.',
      ),
      parameters: parameters(
        { text: text(mt('一句话', 'One sentence')) },
        {
          id: text(mt('要改的那条的编号', 'Id of the entry to replace')),
          tier: choice(
            ['core', 'archive'],
            mt('core：每次都看到；archive：要用时再查', 'core: always shown; archive: found by searching'),
          ),
          about_owner: shared(),
        },
      ),
    },
    changes(port, bot),
    async ({ text: said, id, tier, about_owner: about }) => {
      let written: MemoryEntry | undefined;
      await port.change(placeOf(bot, id, about), (memory) => {
        const put = putMemoryEntry(memory, { text: said, id, tier, by: 'bot', tainted: tainted() }, now());
        if ('error' in put) throw new Error(put.error);
        written = put.entry;
        return put.memory;
      });
      return mt(`记下了 [${written?.id}]。`, `Kept as [${written?.id}].`);
    },
  ),
  botTool<{ id: string }>(
    {
      name: 'memory_forget',
      label: tx('忘掉'),
      description: mt('删掉一条记忆。', 'Remove a memory entry.'),
      parameters: parameters({ id: text(mt('编号', 'Its id')) }),
    },
    changes(port, bot),
    async ({ id }) => {
      await port.change(placeOf(bot, id), (memory) => {
        const left = forgetMemoryEntry(memory, id);
        if (left) return left;
        throw new Error(mt(`没有编号为 ${id} 的记忆`, `There is no memory entry with id ${id}`));
      });
      return mt('忘掉了。', 'Forgotten.');
    },
  ),
  botTool<{ query: string }>(
    {
      name: 'memory_search',
      label: tx('查记忆'),
      description: mt('在全部记忆里找，包括没列出来的。', 'Search all of your memory, also what is not listed.'),
      parameters: parameters({ query: text(mt('要找的词', 'Words to look for')) }),
    },
    { family: 'own', effect: 'internal' },
    async ({ query }) => {
      // Empty strings must go, since includes('') is true for any text and a stray space would
      // match every entry. A blank query leaves no words, so every score is 0 and nothing is
      // found.
      const words = query.toLowerCase().split(/\s+/).filter(Boolean);
      const memories = await Promise.all([port.read(SHARED_MEMORY), port.read(bot)]);
      // The sort is stable, so among equal scores shared entries stay ahead of the bot's own when
      // the list is cut at MOST_FOUND.
      const found = memories
        .flatMap(({ entries }) => entries)
        .map((entry) => ({ entry, score: matches(entry, words) }))
        .filter(({ score }) => score > 0)
        .sort((a, b) => b.score - a.score)
        .slice(0, MOST_FOUND)
        .map(({ entry }) => entry);
      return {
        text: found.map(memoryLine).join('\n') || mt('没有找到。', 'Nothing found.'),
        details: { memory: found },
      };
    },
  ),
];
