import { isRecord } from '@lumivane/core/formats';
import { getLang, sourceOfParts } from '@lumivane/core/i18n';

/** What carries cards, and lines that the application writes into conversations. */
const CHANNELS = /^(agent:(?!transcript$|context$)|bot:|corvash:|chat:(?!heads$))/;

/** By field, whether all of it is ours: the others quote what a call was given. */
const CARD = { title: true, note: true, allLabel: true, computerOnly: true, detail: false, error: false };
const QUESTION = { question: true, header: true, label: true, description: true, placeholder: true };
const LINE = { text: true, message: true };
const CHAT = { preview: false };
const NOTICE = { title: true, text: true, reason: true };

/** Longer ones are data. */
const LONGEST = 20_000;
/** Looking for one takes a moment. What stands at the beginning of a long conversation goes without. */
const MOST_TEXTS = 300;

function fieldsOf(record: Record<string, unknown>): Record<string, boolean> | undefined {
  if (record.t === 'line' || record.t === 'error') return LINE;
  if (record.type === 'ext_notify' || 'elapsedMs' in record) return NOTICE;
  if ('preview' in record) return CHAT;
  if ('kind' in record || 'questions' in record || ('title' in record && 'detail' in record)) return CARD;
  if ('error' in record && 'status' in record) return CARD;
  return 'question' in record || 'label' in record || 'placeholder' in record ? QUESTION : undefined;
}

/** What was found lately: the same cards and chats are told again and again. */
const known = new Map<string, string | undefined>();
const MOST_KNOWN = 5000;

function sourceOf(text: string, isOurs: boolean): string | undefined {
  const key = `${getLang()}${isOurs} ${text}`;
  if (known.has(key)) return known.get(key);
  const source = sourceOfParts(text, isOurs);
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(key, source);
  return source;
}

/**
 * The Chinese of what this computer says itself in cards and lines, by its words here, for a phone that may speak
 * another language. Undefined where there is nothing to tell.
 */
export function ownWords(channel: string, value: unknown): Record<string, string> | undefined {
  if (getLang() === 'zh' || !CHANNELS.test(channel)) return undefined;
  const words: Record<string, string> = {};
  let count = 0;
  function note(text: unknown, isOurs: boolean): void {
    if (typeof text !== 'string' || text.length > LONGEST || Object.hasOwn(words, text)) return;
    count++;
    const source = sourceOf(text, isOurs);
    if (source !== undefined) words[text] = source;
  }
  function look(one: unknown): void {
    if (typeof one !== 'object' || one === null || one instanceof Uint8Array || count > MOST_TEXTS) return;
    if (isRecord(one)) {
      for (const [name, isOurs] of Object.entries(fieldsOf(one) ?? {})) note(one[name], isOurs);
      if (Array.isArray(one.options)) for (const option of one.options) note(option, true);
    }
    for (const part of Object.values(one).reverse()) look(part);
  }
  look(value);
  return Object.keys(words).length > 0 ? words : undefined;
}
