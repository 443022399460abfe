import { type BotEvent, type BotId, type BotSearchHit, GROUP_OWNER } from '@lumivane/core/bots';
import { plainText } from '@lumivane/core/text';
import type { LiveChat, VaultState } from '../engine.ts';
import { HostError, numberOf, type Params, textOf, wholeOf } from '../params.ts';

const HITS = 50;
const HITS_MAX = 200;
/** Chats read at once. */
const BATCH = 8;
/** Characters of a hit before and after the first word found. */
const AROUND = 80;

interface TextRow {
  at: number;
  seq: number;
  text: string;
  norm: string;
  role: 'user' | 'assistant';
  bot?: BotId;
}

/** What can be found in a chat. */
export interface ChatTexts {
  live: LiveChat;
  /** The last line that it covers. */
  seq: number;
  rows: TextRow[];
}

const normalize = (text: string) => text.normalize('NFKC').toLowerCase();

function rowOf(line: BotEvent): TextRow[] {
  const isSaid = (line.t === 'user' && !line.auto) || line.t === 'text';
  if (!isSaid) return [];
  const { at, seq, text, bot } = line;
  return [
    { at, seq, text, norm: normalize(text), role: line.t === 'user' ? 'user' : 'assistant', ...(bot && { bot }) },
  ];
}

/** A chat's texts are read once, and from then on only its new lines. */
async function chatTextRows(library: VaultState, live: LiveChat): Promise<TextRow[]> {
  const { vs, texts } = library;
  const { botId, id, lastSeq } = live.chat;
  const ownTexts = () => {
    const found = texts.get(id);
    return found?.live === live ? found : undefined;
  };
  const known = ownTexts();
  if (known && live.seqOk && known.seq >= lastSeq) return known.rows;
  const lines = await vs.chats.events(botId, id, { after: known?.seq ?? 0 }).catch(() => null);
  if (!lines) return known?.rows ?? [];
  // Another search may have read them meanwhile.
  const kept = ownTexts() ?? { live, seq: 0, rows: [] };
  const fresh = lines.filter(({ seq }) => seq > kept.seq);
  kept.rows.push(...fresh.flatMap(rowOf));
  kept.seq = fresh.at(-1)?.seq ?? kept.seq;
  if (library.chats.get(id) === live) texts.set(id, kept);
  return kept.rows;
}

function passage(row: TextRow, word: string): string {
  const text = plainText(row.text);
  // Normalising may change the length; then the place is a little off.
  const at = Math.max(0, normalize(text).indexOf(word));
  const [from, to] = [Math.max(0, at - AROUND), at + word.length + AROUND];
  return `${from > 0 ? '…' : ''}${text.slice(from, to).replace(/\s+/g, ' ').trim()}${to < text.length ? '…' : ''}`;
}

/** Lines that hold every word, newest first. Those of one moment are never torn apart. */
export async function searchChats(
  library: VaultState,
  params: Params,
): Promise<{ hits: BotSearchHit[]; more: boolean }> {
  const words = [...new Set(normalize(textOf(params.q, 200)).split(/\s+/).filter(Boolean))];
  if (words.length === 0) throw new HostError('invalid', 'q');
  const limit = wholeOf(params.limit, 1, HITS_MAX, HITS);
  const before = numberOf(params.before) ?? Number.POSITIVE_INFINITY;
  const chats = [...library.chats.values()].filter(
    ({ chat }) => chat.botId === GROUP_OWNER || library.bots.get(chat.botId)?.mine,
  );

  const found: { row: TextRow; live: LiveChat }[] = [];
  for (let at = 0; at < chats.length; at += BATCH) {
    const batch = chats.slice(at, at + BATCH);
    const rows = await Promise.all(batch.map((live) => chatTextRows(library, live)));
    rows.forEach((texts, i) => {
      for (const row of texts)
        if (row.at < before && words.every((word) => row.norm.includes(word))) found.push({ row, live: batch[i]! });
    });
  }
  found.sort((a, b) => b.row.at - a.row.at || b.row.seq - a.row.seq || (a.live.chat.id < b.live.chat.id ? -1 : 1));
  const last = found[limit - 1]?.row.at;
  const kept = found.filter(({ row }, i) => i < limit || row.at === last);
  const hits = kept.map(({ row, live: { chat } }) => ({
    chatId: chat.id,
    botId: chat.botId,
    ...(row.bot && { bot: row.bot }),
    seq: row.seq,
    at: row.at,
    role: row.role,
    text: passage(row, words[0]!),
    title: chat.title,
    kind: chat.kind,
    ...(chat.archived && { archived: true as const }),
  }));
  return { hits, more: found.length > kept.length };
}
