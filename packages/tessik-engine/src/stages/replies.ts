/*
 * Shortens what tools return before a model reads it. replyView handles a fresh result, and
 * historyView replaces long results of earlier rounds by a digest. Neither changes its input.
 */
import type { HistoryView, ListeningClip, NeutralMessage, ReplyView, Texts } from '@lumivane/core/music';
import { isFields } from './record.ts';

const ROWS = 40;
const DIGEST = 300;
/** Their replies are asked for to be read whole. */
const WHOLE = new Set(['tessik_describe', 'tessik_stage', 'tessik_get_ir_view']);

const isNothing = (value: unknown) =>
  value === null ||
  (Array.isArray(value) && value.length === 0) ||
  (isFields(value) && Object.keys(value).length === 0);

/** Long lists are cut, with a count of what is left out; a lean reply also goes without empty fields. */
function cut(value: unknown, lean: boolean, lang: keyof Texts): unknown {
  if (Array.isArray(value)) {
    const rows = value.slice(0, ROWS).map((one) => cut(one, lean, lang));
    // With 45 items the first 40 stay, and one string after them tells of 5 more.
    const rest = value.length - rows.length;
    if (rest === 0) return rows;
    return [
      ...rows,
      lang === 'zh' ? `…还有 ${rest} 项：缩小范围再取` : `… ${rest} more: narrow the range and ask again`,
    ];
  }
  if (!isFields(value)) return value;
  // Emptiness is judged before the field itself is cut, so an object that loses all its fields
  // here stays as {}.
  const entries = Object.entries(value).filter(([, one]) => !lean || !isNothing(one));
  return Object.fromEntries(entries.map(([name, one]) => [name, cut(one, lean, lang)]));
}

const isClip = (value: unknown): value is ListeningClip =>
  isFields(value) &&
  typeof value.path === 'string' &&
  typeof value.seconds === 'number' &&
  typeof value.kind === 'string';

export function replyView(tool: string, result: unknown, lean: boolean, lang: keyof Texts): ReplyView {
  const forModel = WHOLE.has(tool) ? result : cut(result, lean, lang);
  // Taken from the uncut result, so clips past the fortieth are still attached.
  const listen = isFields(result) && Array.isArray(result.listen) ? result.listen.filter(isClip) : [];
  return { ok: true, forModel, ...(listen.length > 0 && { attach: listen }) };
}

/** Results of earlier rounds shrink to how they begin. */
export function historyView(messages: readonly NeutralMessage[], keep: number): HistoryView {
  const rounds = messages.flatMap(({ role }, index) => (role === 'model' ? [index] : []));
  // With model messages at 1, 3 and 5, keep 2 gives 3, and tool messages before it shrink. With
  // fewer rounds than keep nothing shrinks, and with keep 0 everything may.
  const firstKept = keep > 0 ? (rounds.at(-keep) ?? 0) : Number.POSITIVE_INFINITY;
  const replace: HistoryView['replace'] = {};
  for (const [index, { role, results = [] }] of messages.entries()) {
    if (role !== 'tool' || index >= firstKept) continue;
    for (const [place, { result }] of results.entries()) {
      const text = typeof result === 'string' ? result : JSON.stringify(result);
      // The margin spares texts barely over the digest: 400 characters stay whole, 401 are cut to
      // 300.
      if (text && text.length > DIGEST + 100)
        replace[`${index}.${place}`] = {
          digest: { earlier: `${text.slice(0, DIGEST).toWellFormed()}…`, characters: text.length },
        };
    }
  }
  return { replace };
}
