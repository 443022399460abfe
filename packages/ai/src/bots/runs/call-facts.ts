/*
 * Gathers what the run knows about hosts, taint and earlier connector use, and hands it to the
 * toolset, which tells what a call would do. A failure is logged and answered with undefined, on
 * which the caller refuses the call.
 */
import { hostOfUrl, type PermAction } from '../../guard/index.ts';
import type { ActionFacts } from '../ports/index.ts';
import { readOutside } from '../taint/index.ts';
import type { RunContext } from './context.ts';
import { siteOf } from './found.ts';

function factsFor(
  { run, grants, mcpUsed, found }: RunContext,
  args: Record<string, unknown>,
  sub: boolean,
): ActionFacts {
  // A new set for each call: the host added below counts for this call alone and doesn't widen the
  // chat's grants.
  const okHosts = new Set([...grants.okHosts, ...(run.routineAllow?.hosts ?? [])]);
  // Compares by site, so refusing one host covers the others of its site.
  const isRefused = (url: string) => {
    const site = siteOf(hostOfUrl(url) ?? '');
    return grants.refusedHosts?.some((refused) => siteOf(refused) === site) ?? false;
  };
  const url = typeof args.url === 'string' ? args.url : '';
  const host = hostOfUrl(url);
  if (host && !isRefused(url) && found.isFree(url)) okHosts.add(host);
  const tainted = readOutside(run.taint);
  // A memory alone leads nowhere but to where its owner lets the bot go each day.
  const isLed = readOutside(run.taint.filter(({ kind }) => kind !== 'memory'));
  return {
    botId: run.botId,
    chatId: run.chatId,
    runId: run.id,
    unattended: run.unattended,
    tainted,
    sub,
    okHosts,
    // Without outside content no address counts as composed. With it, one on a refused site always
    // does.
    isComposed: (address) =>
      tainted && (isRefused(address) || found.isComposed(address, run.ownerSaid.join('\n'), isLed)),
    mcpUsed,
  };
}

/** What a call would do. Nothing when nobody can tell. */
export async function factsOf(
  context: RunContext,
  log: (tag: string, ...values: unknown[]) => void,
  { tool, args, sub }: { tool: string; args: unknown; sub: boolean },
): Promise<PermAction | undefined> {
  const given = (args ?? {}) as Record<string, unknown>;
  try {
    return await context.toolset.recordOf(tool, given, factsFor(context, given, sub));
  } catch (error) {
    log('bot-facts-failed', tool, String(error).slice(0, 200));
    return undefined;
  }
}
