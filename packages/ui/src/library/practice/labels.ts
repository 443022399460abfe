/*
 * Turns practice codes and numbers into the short texts that the screens show. The labels call tx
 * at the moment they are asked for, since TYPES holds functions and not finished strings.
 */
import { tx } from '@lumivane/core/i18n';
import type { PracticeTier } from '@lumivane/core/practice';

export const tierLabel = (tier: PracticeTier): string => ({ Q: tx('基础题'), P: tx('运用题'), Z: tx('综合题') })[tier];

const TYPES = new Map([
  ['judge', () => tx('判断题')],
  ['choice', () => tx('选择题')],
  ['fill', () => tx('填空题')],
  ['short', () => tx('简答题')],
  ['quote', () => tx('原文卡')],
  ['insight', () => tx('一语点破')],
  ['story', () => tx('小故事')],
  ['contrast', () => tx('辨一辨')],
  ['pitfall', () => tx('常见误区')],
  ['puzzle', () => tx('想一想')],
]);

/**
 * A type without an entry gives undefined, which a caller can filter out.
 */
export const typeLabel = (type: string): string | undefined => TYPES.get(type)?.();

/**
 * A fall gets a typographic minus and not a hyphen: -12 becomes −12, 12 becomes +12 and 0 becomes
 * ±0.
 */
export const signed = (change: number): string => (change > 0 ? `+${change}` : change < 0 ? `−${-change}` : '±0');
export const percent = (share: number): number => Math.round(share * 100);
