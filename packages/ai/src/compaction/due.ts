import { tx } from '@lumivane/core/i18n';
import { TIERED_TOOL } from '../tiered/index.ts';

export const COMPACT_TOOL = 'compact_context';

/** Conversations that are compacted before their next request, however small they are. */
export const compactRequests = new Map<string, { focus?: string }>();

export const compactionOn = (tools: readonly { name: string }[]): boolean =>
  tools.some(({ name }) => name === COMPACT_TOOL || name === TIERED_TOOL.compress);

/** With tiered compaction on, its tools stand where the ordinary one would. */
export const withTieredTools = <Tool extends { name: string }>(tools: Tool[], tiered: boolean, make: () => Tool[]) =>
  tiered ? tools.flatMap((tool) => (tool.name === COMPACT_TOOL ? make() : [tool])) : tools;

/** The context size to plan for. A model that does not name its window counts as having a usual one. */
export const effectiveWindow = (modelWindow: number | undefined, cap?: number): number =>
  Math.min(modelWindow || 128_000, cap && cap > 0 ? cap : Number.POSITIVE_INFINITY);

const kTok = (tokens: number) => (tokens >= 10_000 ? `${Math.round(tokens / 1000)}k` : tokens);

/** What a compaction's card says of it. */
export const compactDetail = (before: number, after = 0): string =>
  tx('约 {a} → {b} token', { a: kTok(before), b: kTok(after) });
