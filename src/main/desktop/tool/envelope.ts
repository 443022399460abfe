import { type AdEnvelope, adErrorText } from '@lumivane/ai/desktop';
import { mt } from '@lumivane/core/i18n';

const isEnvelope = (value: unknown): value is AdEnvelope =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && typeof (value as AdEnvelope).ok === 'boolean';

function parse(text: string): AdEnvelope | null {
  try {
    const value: unknown = JSON.parse(text);
    return isEnvelope(value) ? value : null;
  } catch {
    return null;
  }
}

/** Finds the tool's answer among other lines: the last one on a line of its own, else one that runs to the end. */
export function parseEnvelope(output: string): AdEnvelope | null {
  const lines = output
    .replace(/^\uFEFF/, '')
    .trim()
    .split(/\r?\n/);
  for (const line of lines.toReversed()) {
    const text = line.trim();
    const found = text.startsWith('{') && text.endsWith('}') ? parse(text) : null;
    if (found) return found;
  }
  for (const [index, line] of lines.entries()) {
    const found = line.startsWith('{') ? parse(lines.slice(index).join('\n')) : null;
    if (found) return found;
  }
  return null;
}

/** What a command failed with, for the model. */
export const errOf = ({ error }: Pick<AdEnvelope, 'error'>): Error =>
  new Error(error ? adErrorText(error) : mt('电脑操作没有结果', 'Computer use returned nothing'));
