// Decides each tool call of a turn. The reasons are for the model, and tell it what to do next.
import { randomBytes } from 'node:crypto';
import { dirname, extname, join, resolve } from 'node:path';
import { filesNamedBy, normalizePerm, type PermCall } from '@lumivane/ai/guard';
import type { EgressSource } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { realOf } from '../../workspace/index.ts';
import type { KvDeps, Send, TurnRequest } from '../adapter/index.ts';
import { asksItself, isReadTool } from '../mcp/index.ts';
import { LUMIVANE_MCP_SERVER, unqualifiedTool } from '../mcp-name/index.ts';
import { claudeToPerm } from '../permissions/index.ts';
import { answerTexts, egressOrWithhold } from '../privacy/index.ts';
import { asks, claudeAnswered, claudeQuestions } from '../questions/index.ts';
import { recordOf, textOf } from '../streams/index.ts';
import { claudeConfigDir } from '../transcript/index.ts';
import { deny, type HookBody, type HookDecision, type HookHandler, messageOf } from './hook.ts';

const ALLOW: HookDecision = { allow: true };
const NOT_APPROVED = 'The user did not approve the plan yet. Stay in plan mode.';
const REASONS = {
  approved: (level: string) =>
    `The user approved the plan and the permission level is now ${level}. Plan mode is over for this turn: end your turn now; the work starts with the user's next message.`,
  feedbackWithheld: `${NOT_APPROVED} They wrote feedback, but it contains sensitive content and was not shared with you. Ask them to rephrase it or continue planning.`,
  unshowable:
    'The question could not be shown: questions must be 1-8 distinct, non-empty items. Ask in plain text instead.',
  dismissed:
    'The user dismissed the question without answering. Do not ask it again right away: continue with what you can do, or ask in plain text.',
  answerWithheld:
    'The user answered, but the answer contains sensitive content and was not shared with you. Do not ask the same question again right away: continue with what you can, or ask in plain text.',
  readOnly:
    'Plan mode is read-only: Lumivane tools that change the library are not available. Describe the change in your plan instead.',
  stopped: 'Stopped by the user',
};

/** The levels that the first two options lead to. */
const PLAN_LEVELS = ['auto', 'manual'] as const;

const planOptions = () => [tx('批准，用自动模式做'), tx('批准，每次修改都问我'), tx('继续规划')];

/** What the turn knows of its shell. */
interface ShellState {
  /** Empty until the shell has reported it. */
  session(): string;
  isKnownSkill(name: string): boolean;
  leaksOfFiles(paths: string[]): string[];
}

export function createApproval(
  deps: KvDeps,
  { sid, root, mcp }: Pick<TurnRequest, 'sid' | 'root' | 'mcp'>,
  { session, isKnownSkill, leaksOfFiles }: ShellState,
  send: Send,
): HookHandler {
  const withholds = (source: EgressSource, text: string | string[]) =>
    egressOrWithhold({ source, text, send }, deps.privacyBlock);

  async function showPlan(input: JsonRecord, signal: AbortSignal): Promise<HookDecision> {
    const id = `plan-${randomBytes(4).toString('hex')}`;
    const options = planOptions();
    const feedbackBox = { placeholder: tx('对方案的意见（可选）') };
    send({ type: 'plan', id, text: textOf(input.plan), ask: true });
    const widening = { [options[0]!]: 'approve' as const };
    const card = { title: tx('方案好了'), detail: '', plan: id, options, widening, input: feedbackBox };
    const given = await deps.ask(sid, card, signal);
    const answer = signal.aborted ? null : given;
    const chosen = answer === null ? -1 : options.indexOf(answer);
    const perm = PLAN_LEVELS[chosen];
    if (perm) {
      deps.setPerm(sid, perm);
      send({ type: 'perm', perm });
      send({ type: 'plan_state', id, state: 'approved', perm });
      return deny(REASONS.approved(perm));
    }
    send({ type: 'plan_state', id, state: answer === null ? 'rejected' : 'keep' });
    if (!answer || chosen >= 0) return deny(NOT_APPROVED);
    return deny(withholds('plan_feedback', answer) ? REASONS.feedbackWithheld : `${NOT_APPROVED} They said: ${answer}`);
  }

  async function showQuestions(input: JsonRecord, signal: AbortSignal): Promise<HookDecision> {
    const questions = claudeQuestions(input);
    if (!questions) return deny(REASONS.unshowable);
    const answers = await asks.ask(sid, { questions, title: tx('Claude 想问你'), kind: 'question' }, send, signal);
    if (!answers || signal.aborted) return deny(REASONS.dismissed);
    if (withholds('ask_answer', answerTexts(answers))) return deny(REASONS.answerWithheld);
    return { allow: true, updatedInput: claudeAnswered(input, answers) };
  }

  /** Claude Code takes the plan that it submits from this file alone. */
  function writesPlanFile(name: string, { file_path: path }: JsonRecord): boolean {
    if ((name !== 'Write' && name !== 'Edit') || typeof path !== 'string') return false;
    const real = realOf(resolve(root, path));
    return extname(real) === '.md' && dirname(real) === realOf(join(claudeConfigDir(deps.env), 'plans'));
  }

  /** What the shell does along with a call, without asking again. */
  async function checkSideEffects({ tool: name, input }: PermCall, signal: AbortSignal): Promise<void> {
    const skill = textOf(input.skill).trim().replace(/^\//, '');
    if (name === 'skill' && !isKnownSkill(skill)) {
      const tool = 'subfolder_skill';
      const detail = `${skill}\n${tx('它可能来自项目的子文件夹。技能可以不经询问运行命令。')}`;
      const card = { tool, title: tx('使用未经信任的技能'), detail, hard: true };
      await deps.check(sid, { tool, input: { skill } }, card, signal, { confirm: true });
    }
    // A command that reads a file brings that folder's instructions just as the tool does.
    const surroundings = { root: realOf(root), windows: process.platform === 'win32', disk: deps.disk };
    const named = name === 'bash' ? filesNamedBy(textOf(input.command), surroundings) : [];
    for (const path of leaksOfFiles(name === 'read_file' ? [textOf(input.path)] : named)) {
      const card = { tool: 'read_file', title: tx('这个文件夹的说明文件会带上另一个文件'), detail: realOf(path) };
      await deps.check(sid, { tool: 'read_file', input: { path } }, card, signal, { confirm: true });
    }
  }

  async function decide(body: HookBody, signal: AbortSignal): Promise<HookDecision> {
    const [name, input, cwd] = [textOf(body.tool_name), recordOf(body.tool_input), textOf(body.cwd)];
    if (name === 'ExitPlanMode') return showPlan(input, signal);
    if (name === 'AskUserQuestion') return showQuestions(input, signal);
    const own = unqualifiedTool(name);
    if (own && (isReadTool(own) || asksItself(own)) && LUMIVANE_MCP_SERVER in Object(mcp?.config?.mcpServers))
      return ALLOW;
    if (normalizePerm(deps.getPerm(sid)) === 'plan') {
      if (own) return deny(REASONS.readOnly);
      if (writesPlanFile(name, input)) return ALLOW;
    }
    const moved = cwd && realOf(cwd) !== realOf(root) ? cwd : '';
    const { call, card } = claudeToPerm(name, input, textOf(body.agent_type), moved);
    const id = textOf(body.tool_use_id);
    await deps.check(sid, call, { ...card, ...(id && { call: id }) }, signal);
    await checkSideEffects(call, signal);
    return signal.aborted ? deny(REASONS.stopped) : ALLOW;
  }

  return async (body, signal) => {
    if (body.session_id && session() && body.session_id !== session()) return deny('session mismatch');
    return decide(body, signal).catch((error) => deny(messageOf(error)));
  };
}
