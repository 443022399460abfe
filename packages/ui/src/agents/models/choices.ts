/*
 * Looks up models by reference and prepares headings and labels for lists of them, holding no
 * state of its own.
 */
import type { AiStatus, AvailableModel, ModelRef, ThinkingLevel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

export interface ModelOption {
  provider: string;
  id: string;
  name: string;
  group?: string;
  levels?: readonly ThinkingLevel[];
}

/**
 * Returns a predicate that can go straight into `find`. Without a `ref` the comparison of
 * providers already fails, so `ref.model` is not read from null.
 */
export const isModel = (ref: ModelRef | null | undefined) => (option: ModelOption) =>
  option.provider === ref?.provider && option.id === ref.model;

export const findModel = (status: AiStatus | undefined, ref: ModelRef | null | undefined): AvailableModel | undefined =>
  status?.available.find(isModel(ref));

/** The options under their headings, which stand in the order of their first occurrence. */
export const modelGroups = <T extends ModelOption>(options: readonly T[]): [heading: string, members: T[]][] => [
  ...Map.groupBy(options, ({ group, provider }) => group ?? provider),
];

export function effortLabel(level: string): string {
  const labels: Record<string, string> = {
    off: tx('不推理'),
    minimal: tx('极低'),
    low: tx('较低'),
    medium: tx('中等'),
    high: tx('较高'),
    xhigh: tx('很高'),
    max: tx('最高'),
  };
  // A level that has no label here shows as its raw name.
  return labels[level] ?? level;
}
