// One call of a tool: is it allowed, who approves it, and may its result leave?
import { denialReason } from '@lumivane/ai/guard';
import type { McpContent } from '@lumivane/ai/mcp-tools';
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { qualifiedTool } from '../mcp-name/index.ts';
import type { CallFailure, CallLog } from './call-log.ts';
import { classifyCall, mayRead } from './classes.ts';
import type { Args, McpCallCtx, McpDeps, McpGateCard, McpToolDef } from './ports.ts';
import type { Caller, ResolvedGrant, Tokens } from './tokens.ts';

/** The wait for approval included. */
export const CALL_TIMEOUT_MS = 10 * 60_000;

/**
 * Functions, so that each text is chosen when the refusal happens and not when the module loads.
 */
const TEXTS = {
  unknown_tool: () =>
    mt('没有这个工具，或这次对话不允许用它', 'No such tool, or it is not allowed in this conversation'),
  limit: () =>
    mt(
      '这次对话的写入次数已用完（或这一轮是只读的）',
      'The write limit for this conversation is used up (or this turn is read-only)',
    ),
  declined: () => mt('用户没有批准这个操作', 'The user did not approve this operation'),
  withheld: () =>
    mt(
      '这次返回的内容含敏感信息，已开启「命中即拦截」，没有交给你。告诉用户，或换个不含这部分内容的问法。',
      'The result contains sensitive content and was not shared with you (blocking is on). Tell the user, or ask for something that does not include it.',
    ),
};

interface Outcome {
  content: McpContent[];
  err?: CallFailure;
}

const failure = (err: CallFailure, text: string): Outcome => ({ err, content: [{ type: 'text', text }] });
const refusal = (err: keyof typeof TEXTS) => failure(err, TEXTS[err]());

export type ToolCalls = ReturnType<typeof createToolCalls>;

export function createToolCalls(deps: McpDeps, tokens: Tokens, calls: CallLog, now: () => number) {
  /** A read-only token does not see the writing tools, so that the model does not try them. */
  const visible = ({ tools, projectTools = [], writeLimit }: ResolvedGrant): McpToolDef[] =>
    [...deps.tools(), ...projectTools].filter(
      ({ name }) => (tools?.has(name) ?? true) && (writeLimit > 0 || mayRead(name)),
    );

  // Only text items are shown to `outbound`; other content has no part in the decision.
  function withholds(sid: string, content: McpContent[]): boolean {
    const texts = content.flatMap((item) => (item.type === 'text' ? [item.text] : []));
    try {
      return deps.outbound?.(sid, texts) === true;
    } catch {
      // A check that throws counts as no hit, so its failure doesn't cost the model the result.
      return false;
    }
  }

  async function run({ id, grant }: Caller, name: string, args: Args, signal: AbortSignal): Promise<Outcome> {
    const { sid, cwd, asked } = grant;
    // Searched in the same filtered list that the token is shown, so a hidden tool can't be called
    // by guessing its name.
    const tool = visible(grant).find((each) => each.name === name);
    if (!tool) return refusal('unknown_tool');
    const isWrite = classifyCall(name, args) === 'write';
    // The write is taken from the budget before anybody is asked, so a declined one has still used
    // it up. Nothing is awaited in between, so parallel calls can't share the last write.
    if (isWrite && !tokens.takeWrite(id)) return refusal('limit');

    let declined = false;
    // Returns when the user agrees and throws otherwise. The signal is looked at again after the
    // answer, because consent may arrive when the call has already been given up.
    async function askUser(card: Omit<McpGateCard, 'tool'>): Promise<void> {
      const answer = signal.aborted ? 'deny' : await deps.gate(sid, { tool: qualifiedTool(name), ...card }, signal);
      const reason = typeof answer === 'object' ? answer.reason : '';
      if (!reason && answer !== 'deny' && !signal.aborted) return;
      declined = true;
      // The user's own words go through the same check as a result. If they are withheld, the
      // model learns only that the operation was declined.
      const isTold = reason && !withholds(sid, [{ type: 'text', text: reason }]);
      throw new Error(isTold ? `${TEXTS.declined()}\n${denialReason(reason)}` : TEXTS.declined());
    }
    const approve: McpCallCtx['approve'] = async ({ title, detail }, hard) => {
      if (hard || asked === 'server') await askUser({ title, detail, ...(hard && { hard }) });
    };

    try {
      // Such a tool won't call `approve`, so the card comes up here, before it starts, with the
      // arguments as its detail.
      if (isWrite && tool.writes === false && asked === 'server')
        await askUser({ title: tool.label || name, detail: JSON.stringify(args, null, 2) });
      const own = grant.projectTools?.find((each) => each.name === name);
      const content = await (own ? own.execute(args, signal) : deps.call({ sid, cwd, name, args, signal, approve }));
      return withholds(sid, content) ? refusal('withheld') : { content };
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error);
      // Comes before the look at the signal: a call that is aborted while its card is open counts
      // as `declined`, not `cancelled`.
      if (declined) return failure('declined', text);
      // The cut at 2000 can split a surrogate pair; `toWellFormed` replaces the half that is left,
      // so the text stays valid Unicode.
      return failure(signal.aborted ? 'cancelled' : 'failed', text.slice(0, 2000).toWellFormed());
    }
  }

  return {
    visible,

    /** What goes wrong in a tool is a result too: the model reads it. */
    async call(caller: Caller, params: Args, stop: AbortController) {
      const at = now();
      // A missing or malformed name becomes empty and ends as an unknown tool, and malformed
      // arguments become an empty record.
      const name = typeof params.name === 'string' ? params.name : '';
      const args = isRecord(params.arguments) ? params.arguments : {};
      // Uses the same controller as the caller does, so running out of time stops the call just as
      // giving it up would.
      const timer = setTimeout(() => stop.abort(), CALL_TIMEOUT_MS);
      const { content, err } = await caller
        .inTurn(() => run(caller, name, args, stop.signal))
        .finally(() => clearTimeout(timer));
      const { tool, ms } = calls.record(name, at, caller.grant.sid, err);
      // Logs the name that `record` returns, not the one received, which is text that the model is
      // free to choose.
      deps.log?.(tool, ms, err ?? 'ok');
      return { content, ...(err && { isError: true }) };
    },
  };
}
