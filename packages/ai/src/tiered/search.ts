// TF-IDF over the summaries and all messages, folded or not.
import { mt } from '@lumivane/core/i18n';
import { type Message, textOf, toolCallsOf } from '../messages/index.ts';
import type { Args, TieredResult } from './compress.ts';
import { oneLine, serialize, topicPart } from './excerpts.ts';
import { activeBlocks, foldState, type History, refs, TIERED_TOOL_NAMES } from './folds.ts';

/**
 * Dots, slashes and hyphens count only inside a word: "src/app.ts." gives "src/app.ts", without
 * the final dot.
 */
const WORD = /\w(?:[\w./-]*\w)?/g;
const EAST_ASIAN_RUN = /[\u2e80-\u9fff\uac00-\ud7af]+/g;
const WHOLE_QUERY_BONUS = 2;

/**
 * A run of four characters gives three overlapping pairs; a single character gives itself.
 */
const pairsOf = (run: string) => Array.from({ length: Math.max(1, run.length - 1) }, (_, i) => run.slice(i, i + 2));

/** Of a lower-case text: words and paths whole, East Asian writing in pairs of characters. */
const terms = (text: string): string[] => [
  ...(text.match(WORD) ?? []),
  ...(text.match(EAST_ASIAN_RUN) ?? []).flatMap(pairsOf),
];

/** A search would otherwise find itself, and all earlier ones. */
function isUpkeep(message: Message): boolean {
  if (message.role === 'toolResult') return TIERED_TOOL_NAMES.includes(message.toolName);
  // A reply that has text beside its upkeep calls is still searched.
  return !textOf(message).trim() && toolCallsOf(message).every(({ name }) => TIERED_TOOL_NAMES.includes(name));
}

function documentsOf(history: History): { label: string; text: string }[] {
  const state = foldState(history);
  const active = activeBlocks(state);
  // Covered and restored blocks are searched too; their labels say that they are not folded.
  const summaries = Array.from(state.all.values(), (block) => {
    const unfolded = state.active.has(block.id) ? '' : mt('（未折叠）', ' (not folded)');
    return {
      label: `${block.id} ${refs(block)} tier ${block.tier}${unfolded}${topicPart(block)}`,
      text: block.summary,
    };
  });
  const messages = history.flatMap((message, at) => {
    const text = isUpkeep(message) ? '' : serialize(history, { from: at, to: at }, 20_000);
    const id = active.find(({ from, to }) => from <= at && at <= to)?.id;
    return text ? { label: `#${at}${id ? mt(`（在 ${id} 里）`, ` (in ${id})`) : ''}`, text } : [];
  });
  return [...summaries, ...messages];
}

export function runSearch(history: History, args: Args): TieredResult {
  const query = String(args.query ?? '').trim();
  if (!query) throw new Error(mt('没有给关键词', 'No query given'));
  // Zero or something that isn't a number gives 5, -3 gives 1, and 100 gives 20.
  const limit = Math.min(20, Math.max(1, Math.trunc(Number(args.limit)) || 5));
  const whole = query.toLowerCase();
  const wanted = [...new Set(terms(whole))];

  const documents = documentsOf(history).map((document) => {
    const lower = document.text.toLowerCase();
    // The substring test spares texts without any wanted term the costly splitting. The counts
    // still need whole terms: "app" doesn't count in "src/app.ts".
    const found = wanted.some((term) => lower.includes(term)) ? terms(lower) : [];
    return { ...document, lower, counts: wanted.map((term) => found.filter((other) => other === term).length) };
  });
  // Rarer terms weigh more. A term found nowhere divides by zero and gets Infinity, but that
  // weight is never used, since the score takes weights only where the count is above zero.
  const weights = wanted.map((_, i) =>
    Math.log(1 + documents.length / documents.filter(({ counts }) => counts[i] > 0).length),
  );
  // The bonus alone can make a hit: a single East Asian character inside a longer run matches no
  // pair, but the text does contain the whole query. Equal scores keep their order, summaries
  // before messages.
  const hits = documents
    .map((document) => ({
      ...document,
      score: document.counts.reduce(
        (sum, count, i) => (count > 0 ? sum + weights[i] * (1 + Math.log(count)) : sum),
        document.lower.includes(whole) ? WHOLE_QUERY_BONUS : 0,
      ),
    }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
    .map(({ label, text, lower }) => {
      // The excerpt starts up to 150 characters before the whole query or, failing that, before
      // the first wanted term that occurs.
      const place = [whole, ...wanted].map((term) => lower.indexOf(term)).find((at) => at >= 0) ?? 0;
      const start = Math.max(0, place - 150);
      return `${label}\n  ${start > 0 ? '…' : ''}${oneLine(text.slice(start, start + 400).toWellFormed(), 400)}`;
    });
  return { text: hits.join('\n') || mt(`没找到「${query}」`, `No matches for "${query}"`) };
}
