import { type ApprovalCard, type BotChatCard, type BotRule, permissionsOf, type RuleBook } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { approvalCard, approvalTarget, cardTags, outboundDraft } from '../cards/index.ts';
import type { AskReason, Gateway, GatewayCall, GatewayContext, GatewayDecision } from '../ports/index.ts';
import { deedsOf, grantFor, ownerRuleMatches, type Roots } from '../rules/index.ts';
import { readOutside } from '../taint/index.ts';
import { ownerNamedTarget } from './named-target.ts';
import { isTakenAway } from './taken-away.ts';

export interface GatewayOptions {
  /** The owner's rules as they may be used: none that allows anything while the book is broken. */
  rules(): Promise<RuleBook>;
  roots(bot: string): Promise<Roots>;
  /** A card where the call would type into a secret box of the bot's screen. */
  secretCard?(call: GatewayCall, context: GatewayContext): Promise<BotChatCard | undefined>;
  /** Whether the owner sees a card at once, whoever has begun the run. */
  isAnybodyThere?(): boolean;
  /** A rule has decided a call. */
  hit?(rule: BotRule): void;
  newId(): string;
}

const refuse = (why: string, reason: string): GatewayDecision => ({ verdict: 'refuse', why, reason });

/** Decides what becomes of each of a bot's calls. The first rule that applies counts; in doubt the owner is asked. */
export function createGateway({ rules, roots, secretCard, isAnybodyThere, hit, newId }: GatewayOptions): Gateway {
  return async (call, context) => {
    const { action, args, callId } = call;
    const { run, config, grants, judge } = context;
    if (action.family === 'invalid' || action.refusal)
      return refuse('invalid', action.refusal ?? mt('这次调用的参数不对', 'The arguments of this call are not valid'));
    if (run.denied.includes(action.family))
      return refuse(
        'denied',
        mt(
          '主人在这一轮里已经拒绝过同类的操作，别再试，换个办法或者说明做不了',
          'Your owner has refused this kind of action in this turn. Do not try it again; find another way or say that it cannot be done',
        ),
      );
    if (isTakenAway(config.tools ?? {}, call))
      return refuse(
        'taken-away',
        mt(
          '主人刚刚不让你用这个工具了。不用它能做的接着做，做不了的在回复里写清楚',
          'Your owner has just taken this tool away from you. Do what you can without it, and say clearly in your reply what you could not do',
        ),
      );
    // None of its tools goes there, whatever its owner says. A connector may.
    if (action.effect === 'network_private' && !action.target?.mcp)
      return refuse(
        'private',
        mt(
          '这个网址打不开：只能打开 http / https 的网页，本机和内网地址也不行',
          'This URL cannot be opened: only http / https pages, and not local or private-network addresses',
        ),
      );
    const folders = await roots(run.botId);
    const decided = (rule: BotRule) => {
      hit?.(rule);
      return { ruleId: rule.id };
    };

    function ask(why: string, reason: AskReason | 'rule' | 'again', rule?: BotRule): GatewayDecision {
      const floor = action.risk === 'floor' || reason === 'again';
      const choices: ApprovalCard['choices'] = [
        'once',
        ...(!floor && !rule && action.grantKey ? (['chat'] as const) : []),
        // A rule that makes the bot ask goes before any permission.
        ...(!floor && !rule && grantFor(action, run.origin, folders) ? (['always'] as const) : []),
        'deny',
      ];
      const unattended = run.unattended && !isAnybodyThere?.();
      const tags = cardTags(action, { ...run, unattended }, reason);
      const card = approvalCard(run, callId, action, args, {
        choices,
        tags,
        roots: folders,
        newId,
        ...(rule && { ruleId: rule.id }),
      });
      return { verdict: 'ask', why, card, ...(rule && decided(rule)) };
    }

    const secret = action.effect === 'secret' && (await secretCard?.(call, context));
    if (secret) return { verdict: 'ask', why: 'secret', card: secret };
    const deeds = deedsOf({ ...action, place: approvalTarget(action) }, args);
    const isAgain = !action.reversible && deeds.some((deed) => grants.doubtful?.includes(deed));
    if (isAgain) return ask('again', 'again');
    if (action.risk === 'floor') return ask('floor', 'risk');

    const book = await rules();
    const covers = (rule: BotRule) => ownerRuleMatches(rule, action, run, { roots: folders });
    const asking = book.ask.find(covers);
    if (asking) return ask('ask-rule', 'rule', asking);

    const allowing = book.allow.find(covers);
    if (allowing) return { verdict: 'allow', why: 'rule', ...decided(allowing) };
    if (action.grantKey && grants.grants.includes(action.grantKey)) return { verdict: 'allow', why: 'grant' };
    // Its owner trusts this bot, not every other that may hand something to it.
    const mode = run.restricted ? 'ask' : permissionsOf(config);
    const perm = mode === 'bypass' && run.origin === 'handoff' ? 'auto' : mode;
    if (perm === 'bypass') return { verdict: 'allow', why: 'bypass' };

    const draft = action.effect === 'outbound_message' && outboundDraft(run, callId, action, args);
    if (draft) return { verdict: 'draft', why: 'message', draft };

    const outside = readOutside(run.taint);
    // A command can send anything to a host that the owner has named.
    const isLed = outside && action.effect === 'exec_net';
    const named = action.risk === 'medium' && !isLed && ownerNamedTarget(action, run.ownerSaid, run.routineAllow);
    if (action.risk === 'low' || named) return { verdict: 'allow', why: named ? 'named' : 'low' };

    const reason: AskReason = outside && action.taintSensitive ? 'taint' : 'risk';
    // Outside the sandbox a command can do whatever its owner can, so nobody else answers for it.
    if (perm === 'auto' && action.effect !== 'exec_unsandboxed') {
      const opinion = await judge(reason);
      // What the judge has seen may have been written by an attacker, so alone it can't let anything final happen. What
      // reaches somebody new is final too: an address is enough to carry a secret out.
      const isFinal = !action.reversible || (action.leavesComputer && action.taintSensitive);
      if (opinion.decision === 'pass' && !(outside && isFinal)) return { verdict: 'allow', why: 'judge' };
    }
    return ask(reason, reason);
  };
}
