/*
 * Creates, edits, marks and deletes the bots of this computer. Card fields from a caller pass
 * through checkBotCard, and the definition is written to bot.md before the entry in memory
 * changes, so a failed write leaves the entry as it was. Creating, updating and deleting each run
 * as one job on the library's defQ, the queue that changes from the `.bots` folder also go
 * through. setPrimary has no job of its own but makes one updateBot call after another.
 */
import { BOT_MAX, type BotAvatar, type BotDef, type BotId, type BotListEntry, GROUP_OWNER } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { AVATAR_COLORS, AVATAR_SHAPES, readAvatar, writeAvatar, writeBotFile } from '../../files/index.ts';
import { charCount, oneLine } from '../../texts/index.ts';
import { newChat } from '../chats/live-chats.ts';
import { changedConfig, defaultConfig } from '../config.ts';
import { type BotEntry, botOf, ownBotOf, saveChat, thisHost, type VaultState, writeAudit } from '../engine.ts';
import { HostError, type Params, textOf, wordsOf } from '../params.ts';
import { updateRoutines } from '../routines/routines.ts';
import { botChanged, listEntry, summaryChanged } from '../status.ts';
import { removeBot } from './claims.ts';
import { readChange } from './definition-changes.ts';
import { writeDefinition } from './definitions.ts';

type CardPatch = Partial<Pick<BotDef, 'name' | 'label' | 'avatar' | 'instructions'>>;

/**
 * Above the 0 that loadBot assumes for a bot without a claim.
 */
const FIRST_EPOCH = 1;

/** Checks the fields of a bot's card that are given. An empty label takes the label away. */
export function checkBotCard(patch: Params): CardPatch {
  // A field that is undefined counts as not given, so the same check serves a new card and a
  // partial change. Callers that need a name must test for it themselves.
  const has = (field: string) => patch[field] !== undefined;
  const card: CardPatch = {};
  if (has('name')) {
    card.name = oneLine(textOf(patch.name, 400));
    if (!card.name || charCount(card.name) > BOT_MAX.name)
      throw new HostError('invalid', tx('名字不能空，最多 {n} 个字', { n: BOT_MAX.name }));
  }
  if (has('label')) {
    const label = oneLine(textOf(patch.label, 400));
    if (charCount(label) > BOT_MAX.name) throw new HostError('invalid', 'label');
    // The key stays in the patch with the value undefined, so that spreading it over the old card
    // in updateBot clears the label.
    card.label = label || undefined;
  }
  if (has('avatar')) {
    const { shape, color } = isRecord(patch.avatar) ? patch.avatar : {};
    // Writing the avatar and reading it back leaves the decision on valid shapes and colours to
    // the file format's own reader.
    const avatar = readAvatar(writeAvatar({ shape: textOf(shape, 40), color: textOf(color, 40) }));
    if (!avatar) throw new HostError('invalid', 'avatar');
    card.avatar = avatar;
  }
  if (has('instructions')) card.instructions = wordsOf(patch.instructions, BOT_MAX.instructions).trim();
  // Only checked, never copied into the patch: createBot sets the computer itself.
  if (has('computer') && !(isRecord(patch.computer) && patch.computer.kind === 'local'))
    throw new HostError('invalid', 'computer');
  return card;
}

/** Any avatar that the id leads to: the host has no chance of its own. */
function avatarOf(id: BotId): BotAvatar {
  const pick = <Item>(list: readonly Item[], from: number) => list[from % list.length]!;
  // The same id gives the same sum each time. For "ab" it is 97 * 7 + 98 = 777. Were there 8
  // shapes, the shape would be at 777 % 8 = 1, and the colour would be picked from floor(777 / 8)
  // = 97, again modulo the length of its list.
  const sum = [...id].reduce((total, char) => total * 7 + char.charCodeAt(0), 0) % 1_000_003;
  return { shape: pick(AVATAR_SHAPES, sum), color: pick(AVATAR_COLORS, Math.floor(sum / AVATAR_SHAPES.length)) };
}

export async function createBot(library: VaultState, params: Params, by: string): Promise<BotListEntry> {
  const { host, bots } = library;
  const { name, ...card } = checkBotCard(params);
  if (!name) throw new HostError('invalid', tx('名字不能空，最多 {n} 个字', { n: BOT_MAX.name }));
  return library.defQ(async () => {
    let id = '';
    do id = `b_${host.ports.newId()}`;
    while (bots.has(id) || id === GROUP_OWNER);
    const now = new Date(host.ports.clock.now()).toISOString();
    // The card is spread after the defaults, so a given avatar or instructions replace them, while
    // id and name are settled beforehand.
    const def: BotDef = {
      id,
      name,
      avatar: avatarOf(id),
      instructions: '',
      ...card,
      computer: { kind: 'local' },
      created: now,
      updated: now,
      rev: 1,
    };
    const claim = { ...thisHost(host), epoch: FIRST_EPOCH };
    const empty = { ...defaultConfig(host, def) };
    const config = isRecord(params.config) ? await changedConfig(library, empty, params.config) : empty;
    const live = newChat(library, id);
    config.primaryChat = live.chat.id;
    try {
      await saveChat(library, live);
      await library.vs.config.put(config);
      await library.defs.write(`${id}/host.json`, JSON.stringify(claim));
      // Last: with it the bot exists.
      await writeDefinition(library, id, 'bot.md', writeBotFile(def));
    } catch (error) {
      // Takes the new chat out of memory again. Whatever was stored before the failure makes no
      // bot, since loadBot finds none without bot.md.
      library.chats.delete(live.chat.id);
      throw error;
    }
    const entry: BotEntry = { bot: { ...def, host: claim }, mine: true, config, state: { runs: 0 } };
    bots.set(id, entry);
    host.options.bind?.(config);
    await writeAudit(library, { by, k: 'claim', botId: id, to: claim });
    botChanged(library, entry, true);
    summaryChanged(host);
    return listEntry(library, entry);
  });
}

/** Changes a bot's card; `change` gets it as it stands. */
export const updateBot = (
  library: VaultState,
  id: BotId,
  change: (card: BotDef) => CardPatch & Pick<BotDef, 'primary'>,
): Promise<BotListEntry> =>
  library.defQ(async () => {
    ownBotOf(library, id);
    // Takes up an edit from outside before the file is overwritten. This may also remove the bot
    // or find it claimed elsewhere, which is why ownership is checked again afterwards.
    await readChange(library, `${id}/bot.md`);
    const entry = ownBotOf(library, id);
    // Neither the claim nor the edit mark belongs in bot.md, so both are set aside and put back on
    // the entry after the write.
    const { host, externalEdit, ...old } = entry.bot;
    const updated = new Date(library.host.ports.clock.now()).toISOString();
    // The change wins over the old card, but not over rev and updated: a card at rev 4 is written
    // as rev 5 whatever the change returns.
    const def: BotDef = { ...old, ...change(old), rev: old.rev + 1, updated };
    await writeDefinition(library, id, 'bot.md', writeBotFile(def));
    entry.bot = { ...def, host, ...(externalEdit && { externalEdit }) };
    botChanged(library, entry);
    return listEntry(library, entry);
  });

/** Null takes the mark away from whichever bot has it. */
export async function setPrimary(library: VaultState, id: BotId | null): Promise<void> {
  // Called for its check alone, before any other bot loses its mark.
  if (id !== null) botOf(library, id);
  const now = new Date(library.host.ports.clock.now()).toISOString();
  // Old marks go before the new one is set. The list is copied because each updateBot may change
  // the map while it is awaited.
  for (const { bot, mine } of [...library.bots.values()])
    if (mine && bot.id !== id && bot.primary) await updateBot(library, bot.id, () => ({ primary: undefined }));
  if (id !== null) await updateBot(library, id, () => ({ primary: now }));
}

/** Deletes a bot of this computer with all that it has. */
export const deleteBot = (library: VaultState, id: BotId): Promise<void> =>
  library.defQ(async () => {
    ownBotOf(library, id);
    // Whatever fails after this, the bot no longer exists.
    await library.defs.trash(id);
    // Ends the runs and empties the maps before the stored settings and data go, so that the bot's
    // work is wound down first.
    await removeBot(library, id);
    await updateRoutines(library, (list) => list.filter(({ botId }) => botId !== id));
    await library.vs.config.remove(id);
    await library.vs.removeBot(id);
  });
