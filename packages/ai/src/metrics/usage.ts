/*
 * Reads the token usage of single replies and adds such records up, leaving the arguments
 * unchanged.
 */
import type { Usage } from '@lumivane/core/channels';
import type { AssistantMessage } from '../messages/index.ts';
import { amount } from './statistics.ts';

/** The usage record of one reply, or nothing when the provider counted no token. */
export function usageOf({ usage }: Pick<AssistantMessage, 'usage'>, subscription = false): Usage | undefined {
  const tokens = {
    input: amount(usage?.input),
    output: amount(usage?.output),
    cacheRead: amount(usage?.cacheRead),
    cacheWrite: amount(usage?.cacheWrite),
  };
  // A cost without tokens is dropped as well. `isModelCall` relies on this undefined to tell a
  // redirected reply that was never counted. Past this line `usage` must exist, since some count
  // was above 0.
  if (Object.values(tokens).every((count) => count === 0)) return undefined;
  return { ...tokens, cost: amount(usage.cost?.total), calls: 1, ...(subscription && { subscription }) };
}

/**
 * With a definite second record the sum is definite too, so such callers need no check.
 */
export function addUsage(a: Usage | undefined, b: Usage): Usage;
export function addUsage(a?: Usage, b?: Usage): Usage | undefined;
export function addUsage(a?: Usage, b?: Usage): Usage | undefined {
  if (!b) return a;
  if (!a) return { ...b };
  // `audioSecs` appears once either side has it, but `subscription` only if both do: one paid call
  // makes the total a paid one.
  const hasAudio = a.audioSecs !== undefined || b.audioSecs !== undefined;
  return {
    input: a.input + b.input,
    output: a.output + b.output,
    cacheRead: a.cacheRead + b.cacheRead,
    cacheWrite: a.cacheWrite + b.cacheWrite,
    cost: a.cost + b.cost,
    calls: a.calls + b.calls,
    ...(hasAudio && { audioSecs: (a.audioSecs ?? 0) + (b.audioSecs ?? 0) }),
    ...(a.subscription && b.subscription && { subscription: true }),
  };
}
