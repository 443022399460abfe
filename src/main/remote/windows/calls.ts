import type { DevicePerm } from '@lumivane/core/device-rights';
import { isRecord } from '@lumivane/core/formats';
import { sourceText, tx } from '@lumivane/core/i18n';
import { type CallFrame, failureIn, type ReplyFrame } from '@lumivane/core/remote';
import type { RequestHandler, Sender } from '@lumivane/runtime';
import type { PhoneCall, Verdict } from '../../contract/index.ts';
import { type Device, permOfDevice } from '../settings/index.ts';

/** A hub chat's own word on a phone's call; an empty one leaves the call to its channel's right. */
export interface GateVerdict {
  /** Refuses the call with this text. */
  block?: string;
  /** The tier that this call needs, in place of its channel's. */
  need?: DevicePerm;
  /** The device must also be allowed to answer the tool cards of outside shells. */
  kvrApprove?: true;
  audit?: { decision: 'allow' | 'deny'; tool: string; detail?: string };
}

export type AuditDecision = 'allow' | 'deny' | 'allowAll' | 'allowRule' | 'answer';

export interface AuditRecord {
  decision: AuditDecision;
  tool: string;
  detail?: string | undefined;
}

export interface CallPorts {
  handlerOf(channel: string): RequestHandler | undefined;
  judge(call: PhoneCall): Promise<Verdict>;
  /** The arguments as far as the device may set them; throws where nothing of the call may pass. */
  restrain(channel: string, args: unknown[], perm: DevicePerm, device: string): Promise<unknown[]>;
  /** An answer without what the device may not see. */
  veil(channel: string, result: unknown, perm: DevicePerm): unknown;
  gate(channel: string, args: unknown[]): GateVerdict | undefined;
  /** A card that still waits for its answer. */
  approvalInfo(id: number): { tool: string; detail?: string } | null;
  audit(device: Device, record: AuditRecord): void;
}

const DECISIONS: readonly unknown[] = ['allow', 'deny', 'allowAll', 'allowRule'] satisfies AuditDecision[];
const isDecision = (answer: unknown): answer is AuditDecision => DECISIONS.includes(answer);

function sourceOf(text: string | undefined): { source?: string } {
  const source = text && sourceText(text.replace(/^Error: /, ''));
  return source ? { source } : {};
}

/** The system's own messages end with places on this computer, which are nothing for phones. */
function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return 'syscall' in error ? error.message.replace(/ '.*$/s, '') : error.message;
}

/** Lets a phone's page call the handlers that the computer's windows call, as far as its device may. */
export function createCalls(ports: CallPorts) {
  /** What the audit will say once the call has succeeded; looked up before, since an answered card is gone. */
  function auditOf(channel: string, args: unknown[], verdict: GateVerdict | undefined) {
    const [first, decision] = args;
    if (channel === 'agent:approve-result' && typeof first === 'number' && isDecision(decision)) {
      const card = ports.approvalInfo(first);
      return card && (() => ({ decision, tool: card.tool, detail: card.detail }));
    }
    if (channel !== 'corvash:ask-answer') return null;
    const answered = isRecord(first) && first.answers !== undefined && first.answers !== null;
    const record = verdict?.audit ?? { decision: answered ? 'answer' : 'deny', tool: 'question' };
    return (result: unknown) => (isRecord(result) && result.ok === false ? null : (record as AuditRecord));
  }

  /** Throws what the page is to be told when the call may not pass. */
  async function run(sender: Sender, device: Device, { ch, a }: CallFrame): Promise<unknown> {
    const handler = ports.handlerOf(ch);
    if (!handler) throw new Error(tx('电脑上不能远程调用 {ch}', { ch }));
    const given = Array.isArray(a) ? a : [];
    // The handler takes every answer but "deny" for consent.
    if (ch === 'agent:approve-result' && !isDecision(given[1])) throw new Error(tx('不认识的回答'));
    const verdict = ports.gate(ch, given);
    if (verdict?.block) throw new Error(verdict.block);
    const perm = permOfDevice(device);
    const call = await ports.judge({ perm, channel: ch, args: given, ...(verdict?.need && { needed: verdict.need }) });
    if ('refusal' in call) throw new Error(call.refusal);
    if ('ignored' in call) return undefined;
    if (verdict?.kvrApprove && device.kvrApprove !== true)
      throw new Error(tx('Corvash 的工具要在电脑上给这台设备打开「批 Corvash 工具」才能在手机上批'));
    const record = auditOf(ch, given, verdict);
    const result = await handler(sender, ...(await ports.restrain(ch, call.args, perm, device.id)));
    const entry = record?.(result);
    if (entry) ports.audit(device, entry);
    return ports.veil(ch, result, perm);
  }

  return async (sender: Sender, device: Device, call: CallFrame): Promise<ReplyFrame> => {
    try {
      const v = await run(sender, device, call);
      return { id: call.id, v, ...sourceOf(failureIn(v)) };
    } catch (error) {
      const code = error instanceof Error && 'code' in error ? error.code : undefined;
      const e = messageOf(error);
      return { id: call.id, e, ...(typeof code === 'string' && { code }), ...sourceOf(e) };
    }
  };
}

export type AnswerCall = ReturnType<typeof createCalls>;
