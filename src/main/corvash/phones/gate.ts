import type { Approval, AskAnswers, AskReq } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { GateVerdict } from '../../remote/index.ts';
import { toolDecision } from '../questions/index.ts';
import { type CardLike, classifyCard } from './classes.ts';

export interface PhoneCtx {
  /** Whether an outside shell runs the conversation. */
  isKvr(sid: string): boolean;
  /** A card that still waits. */
  cardOf(id: number): (CardLike & Pick<Approval, 'widening'> & { sid: string }) | null;
  /** A question card of the hub that still waits. */
  askOf(sid: string, id: string): AskReq | null;
}

/** Their first argument is a conversation; in one of the hub only the computer may use them. */
const LOCAL_ONLY_SID = [
  'agent:prompt',
  'agent:steer',
  'agent:unqueue',
  'agent:reset',
  'agent:switchEngine',
  'agent:rewindFiles',
  'agent:undoRewind',
];

const onComputer = (): GateVerdict => ({ block: tx('此操作需要在电脑上完成。') });
const noStandingAnswer = (): GateVerdict => ({ block: tx('「本对话都允许」和规则只能在电脑上设') });

/** What allowing this card from a phone takes. */
function toAllow(card: CardLike): GateVerdict {
  const { cls, why = '' } = classifyCard(card);
  if (cls === 'local') return { block: tx('这个操作只能在电脑上批准：{why}', { why }) };
  return { need: 'approve', kvrApprove: true };
}

/** What picking this option from a phone takes. */
function toPick(option: unknown, widening: Approval['widening'] = {}): GateVerdict {
  const who = typeof option === 'string' && Object.hasOwn(widening, option) ? widening[option] : undefined;
  if (who === 'computer') return { block: tx('这个操作只能在电脑上批准：{why}', { why: tx('外壳或信任配置') }) };
  return who ? { need: 'approve', kvrApprove: true } : { need: 'operate' };
}

function ofApproval([id, answer, option]: unknown[], { cardOf, isKvr }: PhoneCtx): GateVerdict | undefined {
  const card = typeof id === 'number' ? cardOf(id) : null;
  if (!card || !isKvr(card.sid)) return undefined;
  if (answer === 'allowAll' || answer === 'allowRule') return noStandingAnswer();
  if (answer !== 'allow' && answer !== 'deny') return { block: tx('不认识的回答') };
  // The shell's model reads the reason that comes with it.
  if (answer === 'deny') return { need: option ? 'approve' : 'operate' };
  return card.tool === 'question' ? toPick(option, card.widening) : toAllow(card);
}

function ofQuestion([answer]: unknown[], { askOf }: PhoneCtx): GateVerdict | undefined {
  if (!isRecord(answer) || typeof answer.sid !== 'string' || typeof answer.id !== 'string') return undefined;
  const card = askOf(answer.sid, answer.id);
  if (card?.kind !== 'approval') return undefined;
  const decision = toolDecision(card, isRecord(answer.answers) ? (answer.answers as AskAnswers) : null);
  if (decision === 'session') return noStandingAnswer();
  const detail = card.detail?.split('\n', 1)[0] ?? '';
  const [server = '', name = ''] = detail.split(' · ');
  const tool = `mcp__${server}__${name}`;
  if (decision !== 'allow') return { need: 'operate', audit: { decision: 'deny', tool, detail } };
  const verdict = toAllow({ tool });
  return verdict.block ? verdict : { ...verdict, audit: { decision: 'allow', tool, detail } };
}

/** What a phone may do in a conversation of the hub: watch, answer, stop and refuse, but not drive it or widen its rights. */
export function kvrPhoneGate(channel: string, args: unknown[], ctx: PhoneCtx): GateVerdict | undefined {
  const [first, config] = args;
  const isHubChat = () => typeof first === 'string' && first !== '' && ctx.isKvr(first);
  if (LOCAL_ONLY_SID.includes(channel)) return isHubChat() ? onComputer() : undefined;
  if (channel === 'corvash:privacyDecide')
    return isRecord(first) && first.choice === 'local' ? onComputer() : undefined;
  if (channel === 'agent:configure') {
    const wantsHub = isRecord(config) && (config.engine === 'harness' || (config.harness ?? null) !== null);
    return wantsHub || isHubChat() ? { block: tx('请从远程 Zarize 的 Corvash 设置发送。') } : undefined;
  }
  if (channel === 'agent:approve-result') return ofApproval(args, ctx);
  return channel === 'corvash:ask-answer' ? ofQuestion(args, ctx) : undefined;
}
