import type { AgentToolResult } from '@earendil-works/pi-agent-core';
import { BOT_MAX, type BotChatCard, type MemoryEntry, type TaintEntry } from '@lumivane/core/bots';
import type { PermAction } from '../../guard/index.ts';
import { type ToolResultMessage, textOf } from '../../messages/index.ts';
import type { Provenance } from '../ports/index.ts';
import { callTaint, mergeTaint, readOutside, type Source } from '../taint/index.ts';
import { outsideContent } from '../texts/index.ts';
import type { CallAudit } from './call-audit.ts';
import { type CardServices, pauseFor } from './call-card.ts';
import { isCurrent, type RunContext } from './context.ts';
import { callTexts } from './texts.ts';

const PROPOSALS: ReadonlySet<string> = new Set(['routine-proposal', 'bot-update', 'skill-proposal']);

/** What the tools of a bot say in the details of their results. */
interface ToolDetails {
  /** The card on which the owner is to answer. */
  pause?: BotChatCard;
  library?: { provenance?: Provenance; touched?: string[] };
  /** Memories that the call has read. */
  memory?: MemoryEntry[];
  source?: Source | null;
}

export interface ResultServices extends CardServices {
  newId(): string;
  log(tag: string, ...values: unknown[]): void;
  taint(entry: TaintEntry): Promise<void>;
  libraryTaint(paths: string[]): Promise<void>;
}

type Content = ToolResultMessage['content'];

/** What a result means for the run. Answers it as the model is to see it, when that differs. */
export function createResultStep(context: RunContext, services: ResultServices, audit: CallAudit) {
  const { now, log } = services;

  /** Has the run wait where a tool asks its owner something. */
  function pauseBy(callId: string, asked: BotChatCard): void {
    const isLed = PROPOSALS.has(asked.kind) && readOutside(context.run.taint);
    const card = { ...asked, id: `c${services.newId()}` } as BotChatCard;
    const shown = isLed ? { ...card, tags: [...(card.tags ?? []), 'after-web'] } : card;
    pauseFor(context, services, callId, shown);
  }

  /** Notes which words from outside have come in with a result, and marks them for the model. */
  async function taintBy(
    callId: string,
    action: PermAction,
    result: AgentToolResult<unknown>,
    { library, memory, source }: ToolDetails,
  ): Promise<Content | undefined> {
    const { found } = context;
    const isOwn = () =>
      !readOutside(context.run.taint) &&
      result.content.every(({ type }) => type === 'text') &&
      found.isOwn(textOf(result));
    const entry =
      context.remarks.get(callId) === 'own'
        ? null
        : callTaint(action, now(), { provenance: library?.provenance, memory, source, isOwn: isOwn() });
    found.read(action.tool, result);
    if (!entry) return undefined;
    await services.taint(entry);
    context.run = { ...context.run, taint: mergeTaint(context.run.taint, [entry]) };
    // A skill is there to be followed, as far as its owner allows what it leads to.
    if (entry.kind === 'skill') return undefined;
    const origin = [entry.kind, entry.ref].filter(Boolean).join(' ');
    const others = result.content.filter(({ type }) => type !== 'text');
    return [{ type: 'text', text: outsideContent(origin, textOf(result)) }, ...others];
  }

  return async function afterPipeline(
    callId: string,
    result: AgentToolResult<unknown>,
    isError: boolean,
    sub: boolean,
    ms?: number,
  ): Promise<{ content?: Content; isError?: boolean } | undefined> {
    const action = context.facts.get(callId);
    if (!isCurrent(context) || !action) return undefined;
    const details = (result.details ?? {}) as ToolDetails;
    if (details.pause && !isError) {
      if (sub) return { content: [{ type: 'text', text: callTexts.subCantAsk() }], isError: true };
      pauseBy(callId, details.pause);
    }

    const { touched = [] } = details.library ?? {};
    const wasTainted = readOutside(context.run.taint);
    const isUnsure = context.remarks.get(callId) === 'unsure';
    let content = await taintBy(callId, action, result, details);
    if (isUnsure) content = [...(content ?? result.content), { type: 'text', text: callTexts.mayHaveActed() }];
    if (touched.length > 0 && wasTainted && (action.effect === 'write_app' || action.effect === 'delete'))
      await services.libraryTaint(touched).catch((error) => log('bot-library-taint', String(error).slice(0, 200)));
    const server = action.target?.mcp?.server;
    if (server) context.mcpUsed.add(server);
    audit.note(
      'outcome',
      callId,
      action,
      { verdict: 'allow', why: 'default' },
      {
        ok: !isError,
        ...(context.unsure.has(callId) && { unsure: true }),
        ...(ms !== undefined && { ms }),
        ...(touched.length > 0 && { touched: touched.slice(0, BOT_MAX.auditArgs), changes: touched.length }),
      },
    );
    return content && { content };
  };
}
