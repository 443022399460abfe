import { mt } from '@lumivane/core/i18n';

/** A short text as it is compared and shown: white space becomes single blanks. */
export const oneLine = (value: unknown): string => (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '');

/** Counted as people count: a character outside the basic plane is one. */
export const charCount = (text: string): number => {
  let count = 0;
  for (const _ of text) count++;
  return count;
};

export const isDiskFull = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes((error as { code?: string } | null)?.code ?? '');

/** The value in a model's answer that is nothing but JSON, bare or in a code fence. */
export function answerObject(answer: string): unknown {
  const text = answer.trim();
  try {
    return JSON.parse(/^```(?:json)?([\s\S]*)```$/i.exec(text)?.[1] ?? text);
  } catch {
    return undefined;
  }
}

export const cutText = (text: string, max: number): string =>
  text.length <= max ? text : [...text.slice(0, max * 2)].slice(0, max).join('');

/** Keeps what stands inside a marked block from opening or closing one. */
export const escapeMarkers = (text: string): string => text.replaceAll('⟦', '⟨').replaceAll('⟧', '⟩');

export const markedBlock = (title: string, text: string): string => `⟦${title}⟧\n${text}\n⟦/${title}⟧`;

/** A text that the model must take as data, whoever wrote it. The interface recognises the mark. */
export function outsideContent(source: string, text: string): string {
  const title = mt('外部内容', 'External content');
  return `⟦${title}·${oneLine(escapeMarkers(source))}⟧\n${escapeMarkers(text)}\n⟦/${title}⟧`;
}

export function base64Of(bytes: Uint8Array): string {
  let binary = '';
  for (let at = 0; at < bytes.length; at += 0x8000) binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(binary);
}
