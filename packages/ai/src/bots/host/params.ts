import type { RpcErrorCode } from '@lumivane/core/bots';
import type { ModelRef } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';

/** With it a handler refuses a request. */
export class HostError extends Error {
  readonly code: RpcErrorCode;

  constructor(code: RpcErrorCode, message = '') {
    super(message);
    this.code = code;
  }
}

/*
 * Nobody's parameters are trusted. What has the wrong type counts as missing, and names that are too long are cut.
 */

export type Params = Record<string, unknown>;

export const textOf = (value: unknown, max: number): string => (typeof value === 'string' ? value.slice(0, max) : '');

/** Of a bot, chat, run or routine. */
export const idOf = (value: unknown): string => textOf(value, 100);

export const numberOf = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

export function wholeOf(value: unknown, min: number, max: number, missing: number): number {
  const number = numberOf(value);
  return number === undefined ? missing : Math.min(max, Math.max(min, Math.round(number)));
}

/** What the owner has written. It is taken whole or not at all. */
export function wordsOf(value: unknown, max: number): string {
  if (typeof value !== 'string') return '';
  if (value.length > max)
    throw new HostError('invalid', tx('太长了：最多 {max} 个字，现在有 {n} 个', { max, n: value.length }));
  return value;
}

/** The same of a list: without repeats and empty texts. */
export function wordListOf(value: unknown, count: number, length: number): string[] {
  const texts = Array.isArray(value)
    ? new Set(value.map((one) => wordsOf(one, length)).filter(Boolean))
    : new Set<string>();
  if (texts.size > count)
    throw new HostError('invalid', tx('太多了：最多 {max} 个，现在有 {n} 个', { max: count, n: texts.size }));
  return [...texts];
}

/** Without repeats and empty texts. */
export function textsOf(value: unknown, count: number, length = 100): string[] {
  if (!Array.isArray(value)) return [];
  const texts = value.flatMap((one) => (typeof one === 'string' && one ? one.slice(0, length) : []));
  return [...new Set(texts)].slice(0, count);
}

export function modelRefOf(value: unknown): ModelRef | undefined {
  if (value === undefined || value === null) return undefined;
  const provider = isRecord(value) ? textOf(value.provider, 200) : '';
  const model = isRecord(value) ? textOf(value.model, 200) : '';
  if (!provider || !model) throw new HostError('invalid', 'model');
  return { provider, model };
}
