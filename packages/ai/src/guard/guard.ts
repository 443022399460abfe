import type { PermMode, PermRules } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { mt, tx } from '@lumivane/core/i18n';
import { hostOfUrl } from './addresses.ts';
import { isGrave, type PermQuestion, permDecide, type Verdict, withheldFrom } from './decide.ts';
import type { Surroundings } from './judge.ts';
import { asText, type CardAnswer, type PermCall, type PermCard, UserDenied } from './levels.ts';
import type { GuardedArea } from './library-guard.ts';
import type { Disk } from './places.ts';
import { parseReview, type Review, reviewPrompt, reviewSystem } from './review.ts';
import { ruleForCall, ruleInProject, rulesForParts, rulesOf } from './rules.ts';

export interface GuardPorts {
  /** Read at every call, so a new level holds from the next call on. */
  perm(sid: string): { mode: PermMode; root?: string; guarded?: GuardedArea };
  home?: string;
  windows: boolean;
  own?(): Surroundings['own'];
  disk?: Disk;
  rules(): PermRules;
  addRule(rule: string): void;
  ask(sid: string, card: PermCard, signal?: AbortSignal): Promise<CardAnswer>;
  /** The review model of the level `auto`. When it fails, the user decides. */
  complete(system: string, prompt: string, signal?: AbortSignal, sid?: string): Promise<string>;
  log(sid: string, event: string, fields?: Record<string, unknown>): void;
}

export interface CheckOptions {
  /** In place of the conversation's root, for a subagent's working copy. */
  root?: string;
  /** Asks even where the level would not, except at `bypass`. */
  confirm?: boolean;
  /** The subagent or worker that calls. */
  scope?: string;
}

const REMEMBERED_MESSAGES = 6;
const MESSAGE_LENGTH = 4000;
const shortened = (text: string): string =>
  text.length > MESSAGE_LENGTH ? `${text.slice(0, MESSAGE_LENGTH / 2)}…${text.slice(-MESSAGE_LENGTH / 2)}` : text;
/** After this many refusals in one turn the user decides, so that a mistaken review cannot block the work for good. */
const REVIEW_REFUSALS = 2;

export function refusal(verdict: Verdict & { action: 'deny' | 'ask' }): Error {
  if (verdict.reason === 'rule' && verdict.place)
    return new Error(
      mt(
        `用户的权限规则 ${verdict.rule} 不让读 ${verdict.place.real}，而这条命令会连同文件夹一起读到它。把它排除在外（比如 --exclude=…），或者只点名别的文件。`,
        `The user's permission rule ${verdict.rule} keeps ${verdict.place.real} from you, and this command takes it in with its folder. Leave it out (for instance with --exclude=…), or name only other files.`,
      ),
    );
  if (verdict.reason === 'rule')
    return new Error(
      mt(
        `用户的权限规则 ${verdict.rule} 禁止这个操作。不要换个办法绕过它。`,
        `The user's permission rule ${verdict.rule} forbids this operation. Do not try to get round it.`,
      ),
    );
  return new Error(
    mt(
      '现在是只读的计划档：只能读文件、搜索、运行简单的只读命令，这个操作被拒绝了。方案想好后用 exit_plan_mode 交给用户。',
      'Plan mode is read-only: you may read files, search and run plain read-only commands, so this operation was refused. When your plan is ready, submit it with exit_plan_mode.',
    ),
  );
}

/** What the card says about why it is shown, where the level alone does not explain it. */
function noteOf(verdict: Verdict): string | undefined {
  if (verdict.action !== 'ask') return undefined;
  if (verdict.reason === 'rule') return tx('你的规则 {rule} 要求先询问', { rule: verdict.rule });
  const path = verdict.place?.real;
  switch (verdict.reason) {
    case 'outside':
      return path ? tx('在项目之外：{path}', { path }) : tx('无法确定它只涉及项目里的文件');
    case 'protected':
      return tx('受保护的位置：{path}', { path: path ?? '' });
    case 'secret':
      return tx('会把可能含密钥的文件交给 AI：{path}', { path: path ?? '' });
    case 'guarded':
      return tx('书库自己的数据：{path}', { path: path ?? '' });
    case 'withheld':
      return tx('这条命令可能会显示你的规则不让读的文件');
    case 'removal':
      return tx('这会删除整个项目、主文件夹或系统文件夹');
    case 'private':
      return tx('这不是公网上的地址');
    default:
      return undefined;
  }
}

export function createPermGuard(ports: GuardPorts) {
  /** By conversation, the sites of which the user has refused an address, by whichever tool, until they allow one. */
  const refusedSites = new ChatMap<Set<string>>();
  function refusedBy(sid: string): Set<string> {
    const sites = refusedSites.get(sid) ?? new Set<string>();
    refusedSites.set(sid, sites);
    return sites;
  }
  const siteOf = ({ tool, input }: PermCall) =>
    tool === 'web_fetch' ? hostOfUrl(asText(input.url))?.replace(/^www\./, '') : undefined;

  const conversations = new ChatMap<{ typed: string[]; refusals: Map<string, number> }>();

  function questionFor(sid: string, call: PermCall, root?: string): PermQuestion {
    const perm = ports.perm(sid);
    const { home, windows, disk } = ports;
    return {
      ...perm,
      root: root || perm.root,
      home,
      windows,
      own: ports.own?.(),
      disk,
      rules: rulesOf(ports.rules(), perm.root),
      call,
    };
  }

  function decide(sid: string, question: PermQuestion): Verdict {
    const verdict = permDecide(question);
    if (verdict.action !== 'deny') return verdict;
    ports.log(sid, 'perm-deny', { tool: question.call.tool, reason: verdict.reason });
    throw refusal(verdict);
  }

  async function review(
    sid: string,
    { root, call }: PermQuestion,
    scope: string,
    signal?: AbortSignal,
  ): Promise<Review> {
    const state = conversations.get(sid) ?? { typed: [], refusals: new Map<string, number>() };
    conversations.set(sid, state);
    const prompt = reviewPrompt(root, state.typed.map(shortened), call);
    let answer: Review | null = null;
    try {
      answer = prompt === null ? null : parseReview(await ports.complete(reviewSystem(), prompt, signal, sid));
    } catch {
      // Without a review the user decides.
    }
    ports.log(sid, 'perm-review', { tool: call.tool, verdict: answer?.verdict ?? 'failed' });
    if (!answer) return { verdict: 'ask', reason: tx('没能完成，请你来决定') };
    if (answer.verdict !== 'deny') return answer;
    const refusals = (state.refusals.get(scope) ?? 0) + 1;
    state.refusals.set(scope, refusals);
    return refusals > REVIEW_REFUSALS ? { ...answer, verdict: 'ask' } : answer;
  }

  /** A rule is offered only where it would spare the next card. */
  function ruleToOffer(question: PermQuestion): string | undefined {
    const { call, rules } = question;
    const spares = (allow: string[]) => permDecide({ ...question, rules: { ...rules, allow } }).action === 'allow';
    const whole = ruleForCall(call);
    if (whole) return spares([whole]) ? whole : undefined;
    return rulesForParts(call).find((rule) => spares([...rules.allow, rule]));
  }

  /** Resolves when the call may run. Otherwise it fails with a text for the model. */
  async function check(
    sid: string,
    call: PermCall,
    card: PermCard,
    signal?: AbortSignal,
    options: CheckOptions = {},
  ): Promise<void> {
    const question = questionFor(sid, call, options.root);
    const verdict = decide(sid, question);
    const site = siteOf(call);
    const wasRefused = site !== undefined && refusedBy(sid).has(site);
    const confirm = (options.confirm || wasRefused) && question.mode !== 'bypass';
    if (verdict.action === 'allow' && !confirm) return;
    const reason = verdict.action === 'allow' ? undefined : verdict.reason;

    /** During the wait a deny rule or plan mode may have come, or a path may have come to lead elsewhere. */
    async function checkAgain(): Promise<void> {
      const concern = noteOf(decide(sid, questionFor(sid, call, options.root)));
      if (concern && concern !== noteOf(verdict)) await check(sid, call, card, signal, options);
    }

    let note = noteOf(verdict);
    if (reason === 'review' && !confirm) {
      const { verdict: outcome, reason: why } = await review(sid, question, options.scope ?? '', signal);
      if (outcome === 'deny')
        throw new Error(
          mt(
            `自动审查拒绝了这个操作：${why}\n不要绕过它；换一个更稳妥的做法，或者问用户。`,
            `The automatic review refused this operation: ${why}\nDo not get round it; find a safer way, or ask the user.`,
          ),
        );
      if (outcome === 'allow' && !signal?.aborted) return checkAgain();
      note = tx('自动审查：{reason}', { reason: why });
    }

    const hard = card.hard || wasRefused || reason === 'rule' || reason === 'secret' || isGrave(reason);
    const rule = hard || confirm ? undefined : ruleToOffer(question);
    const answer = await ports.ask(sid, { ...card, hard, rule, note }, signal);
    const decision = typeof answer === 'object' ? 'deny' : answer;
    ports.log(sid, 'perm-ask', { tool: call.tool, reason, decision });
    const isAllowed = decision === 'allow' || decision === 'allowAll' || decision === 'allowRule';
    if (site !== undefined && isAllowed) refusedBy(sid).delete(site);
    else if (site !== undefined && !signal?.aborted) refusedBy(sid).add(site);
    if (!isAllowed) throw new UserDenied(typeof answer === 'object' ? answer.reason : '');
    if (decision === 'allowRule' && rule) ports.addRule(ruleInProject(rule, ports.perm(sid).root));
    await checkAgain();
  }

  /** What one of the user's rules says against the call. */
  function rulingOn(sid: string, call: PermCall, root?: string) {
    const verdict = permDecide(questionFor(sid, call, root));
    return verdict.action !== 'allow' && verdict.reason === 'rule' ? verdict : undefined;
  }

  return {
    check,
    /** For tools that ask in their own way: fails when a deny rule or plan mode forbids the call, and never asks. */
    denied(sid: string, call: PermCall, root?: string): void {
      decide(sid, questionFor(sid, call, root));
    },
    /** The user's rule that forbids the call or wants it asked about, for work in which nobody can be asked. */
    ruleAgainst: (sid: string, call: PermCall, root?: string): string | undefined => rulingOn(sid, call, root)?.rule,
    /** Whether the user's rules forbid the call or want it asked about, for calls that are asked about in another way. */
    ruled: (sid: string, call: PermCall): 'deny' | 'ask' | undefined => rulingOn(sid, call)?.action,
    /** Tells which files' contents an admitted search must leave out. */
    withheld: (sid: string, call: PermCall, root?: string) => withheldFrom(questionFor(sid, call, root)),
    /**
     * The user's message of a turn. What the page has added to it, such as the titles of open tabs, is left out: those are
     * other people's words, and the review takes these for the user's wish.
     */
    user(sid: string, text: string, own = text): void {
      const typed = [...(conversations.get(sid)?.typed ?? []), own].slice(-REMEMBERED_MESSAGES);
      conversations.set(sid, { typed, refusals: new Map() });
    },
    /** The latest of those messages. */
    typed: (sid: string): string => conversations.get(sid)?.typed.join('\n') ?? '',
    /** Whether the user has refused an address of this site. */
    isRefused: (sid: string, url: string): boolean =>
      refusedBy(sid).has(siteOf({ tool: 'web_fetch', input: { url } }) ?? ''),
    forget(sid: string): void {
      conversations.delete(sid);
      refusedSites.delete(sid);
    },
  };
}
