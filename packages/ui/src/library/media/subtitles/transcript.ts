import { tx } from '@lumivane/core/i18n';
import { formatClock, parseCues } from '@lumivane/core/media';
import { decodeText } from '@lumivane/core/text';
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { docFromHtml, type SourceDoc } from '../../documents/index.ts';

/** Subtitles as a text to be read: a paragraph for each cue, behind its time. */
export function convert(bytes: Uint8Array, name: string): SourceDoc {
  const cues = parseCues(decodeText(bytes));
  if (cues.length === 0) throw new Error(tx('读不出字幕：不是 SRT / WebVTT 格式'));
  const paragraphs = cues.map(
    ({ start, text }) => `<p><code>${formatClock(start)}</code> ${escapeHtml(text).replaceAll('\n', '\n<br>')}</p>`,
  );
  return docFromHtml(paragraphs.join('\n'), name);
}
