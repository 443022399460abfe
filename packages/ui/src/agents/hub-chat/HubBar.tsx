/*
 * Stacks the notices of a shell chat as pills. HubBar renders each component in LINES for the same
 * session, and each decides by itself whether it has anything to show, mostly from session state.
 * Their actions go back through the chat functions, the shell operations or patchSession, and the
 * changed state then redraws or removes the pill. Some pills remember being closed locally, others
 * clear the session field behind them.
 */
import type { KvGoal, PrivacyChoice } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  ArrowRightLeft,
  CirclePause,
  ClipboardCheck,
  History,
  ShieldAlert,
  Target,
  TriangleAlert,
  Users,
} from 'lucide-react';
import { useState } from 'react';
import { openSettings, useAppStore } from '../../frame/app/index.ts';
import { copyText } from '../../kit/controls/index.ts';
import { hasApprovedPlan, patchSession, retryTurn, runPlan, sessionOf, useSession } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
import { hasTerminal, openTerminal } from '../coding/index.ts';
import { Pill, type PillAction, useMinute } from '../composer/index.ts';
import { corvash, detectShells, useHub } from '../hub/index.ts';
import { compactNumber, fmtDuration, isPhonePage, useAnswer } from '../thread/index.ts';
import { useShell } from './choice.ts';
import { orThrow, runGoalOp } from './operations.ts';
import { StoredUndoPill } from './Rewind.tsx';
import { privacyKindLabel, quotaReminderTask, type Remedy, statusPillOf } from './status.ts';
import { localModelCheck } from './transfer/local-route.ts';
import { askWhereTo } from './transfer/TransferLayer.tsx';
import { useTransfers } from './transfer/transfer.ts';

const toast = (text: string) => useAppStore.getState().showToast(text);

/**
 * Tells of trouble with the shell and offers remedies. statusPillOf chooses the text and the names
 * of the actions from the shell, the last failed message and what this platform can do; this
 * component gives the names their behaviour.
 */
function StatusPill({ sessionKey }: ChatViewProps) {
  const shell = useShell(sessionKey);
  const info = useHub(({ shells }) => shells.find(({ id }) => id === shell?.id));
  const detecting = useHub((hub) => hub.detecting);
  const running = useSession(sessionKey, (session) => session.running);
  const failed = useSession(sessionKey, ({ messages }) => (messages.at(-1)?.error ? messages.at(-1) : undefined));
  const terminal = useAppStore(hasTerminal);
  const schedules = useAppStore((app) => app.platform?.schedules);
  // Holds the key of the dismissed notice, so one with another key still appears.
  const [closed, setClosed] = useState<string>();
  const able = { running, terminal, reminders: schedules !== undefined };
  const pill = statusPillOf(shell && info && { shell, info }, failed ?? {}, able, useMinute());
  if (!shell || !pill || pill.key === closed) return null;

  const { command = '', resetsAt = 0 } = pill;
  // Moving the chat to another shell is offered only when this one can't go on and there are
  // messages to take along.
  const isStuck = ['usage_limit', 'unavailable'].includes(pill.kind) && sessionOf(sessionKey).messages.length > 0;
  // Without a task to save, the turn is simply tried again. The assertion on schedules means that
  // statusPillOf may offer this action only when able.reminders is true.
  async function remind(): Promise<void> {
    const { project, chatId } = sessionOf(sessionKey);
    const task = quotaReminderTask(shell!.id, shell!.name, resetsAt, project, chatId);
    if (!task) return retryTurn(sessionKey);
    await schedules!.save(task);
    toast(tx('已设置提醒'));
  }
  const remedies: Record<Remedy, PillAction> = {
    redetect: {
      label: tx('重新检测'),
      disabled: detecting,
      // After a new detection the pill is closed, except for 'unavailable': there it stays until
      // the detected state itself changes.
      run: () => detectShells(true).then(() => pill.kind === 'unavailable' || setClosed(pill.key)),
    },
    settings: { label: tx('打开设置'), run: () => openSettings('corvash') },
    login_terminal: { label: tx('在终端里登录'), run: () => openTerminal(command) },
    copy_login: {
      label: tx('复制登录命令'),
      run: async () => toast((await copyText(command)) ? tx('已复制') : tx('复制失败')),
    },
    continue: { label: tx('继续'), run: () => retryTurn(sessionKey) },
    remind: { label: tx('重置后提醒我'), run: remind },
  };
  return (
    <Pill
      icon={TriangleAlert}
      warns
      actions={[
        ...pill.actions.map((name) => remedies[name]),
        isStuck && { label: tx('转接…'), run: () => askWhereTo(sessionKey) },
      ]}
      onClose={() => setClosed(pill.key)}
    >
      {pill.text}
    </Pill>
  );
}

/**
 * Has two forms. Without a gate it only reports what was found and can be closed. With a gate a
 * message is being held, so there is no close button and the user has to decide.
 */
function PrivacyPill({ sessionKey }: ChatViewProps) {
  const pill = useSession(sessionKey, (session) => session.privacy);
  if (!pill) return null;
  const { gate, block } = pill;
  // Deduplicated after labelling, since different kinds may share a label.
  const kinds = [...new Set(pill.kinds.map(privacyKindLabel))].join(tx('、'));
  // Clears the notice only if it is still the one shown here; a newer one that arrived meanwhile
  // must survive.
  const close = () =>
    sessionOf(sessionKey).privacy?.key === pill.key && patchSession(sessionKey, { privacy: undefined });
  if (!gate) {
    return (
      <Pill icon={ShieldAlert} warns onClose={close}>
        {tx('交给外壳的内容里查到了：{kinds}', { kinds })}
      </Pill>
    );
  }
  // Returns the handler for one choice. The answer 'gone' closes the pill, as nothing is left to
  // decide; the other reasons throw, which leaves the pill and its choices in place.
  const decide = (choice: PrivacyChoice) => async () => {
    // The message stays held, and so can still be sent or taken back, when the local model can't answer.
    if (choice === 'local') await localModelCheck();
    const answer = (await corvash().privacyDecide(sessionKey, gate, choice)) as { reason?: string };
    if (answer.reason === 'gone') close();
    else if (answer.reason === 'nolocal') throw new Error(tx('还没有选本机模型'));
    else if (answer.reason) throw new Error(tx('「命中即拦截」开着，这条不能发送'));
  };
  // A blocked message can't be sent as it is, so that action is missing; switching to the local
  // model is left out on phone pages.
  return (
    <Pill
      icon={ShieldAlert}
      warns
      actions={[
        !block && { label: tx('照常发送'), run: decide('send') },
        !isPhonePage() && { label: tx('这一轮改用本机模型'), run: decide('local') },
        { label: tx('撤回来修改'), run: decide('cancel') },
      ]}
    >
      {block
        ? tx('已拦下：这条消息或它提到的文件里有{kinds}', { kinds })
        : tx('还没有发送：这条消息或它提到的文件里有{kinds}', { kinds })}
    </Pill>
  );
}

function TransferPill({ sessionKey }: ChatViewProps) {
  const name = useTransfers((transfers) => transfers[sessionKey]?.name);
  return name && <Pill icon={ArrowRightLeft}>{tx('正在转接到 {name}…', { name })}</Pill>;
}

function InterruptedPill({ sessionKey }: ChatViewProps) {
  // The hook is called at each render and only the return depends on it, which keeps the order of
  // hooks stable.
  if (!useSession(sessionKey, ({ interrupted, running }) => interrupted && !running)) return null;
  return (
    <Pill
      icon={CirclePause}
      actions={[{ label: tx('继续'), run: () => retryTurn(sessionKey) }]}
      onClose={() => patchSession(sessionKey, { interrupted: undefined })}
    >
      {tx('上一轮没有做完就中断了')}
    </Pill>
  );
}

function ApprovedPlanPill({ sessionKey }: ChatViewProps) {
  if (!useSession(sessionKey, (session) => !session.running && hasApprovedPlan(session))) return null;
  return (
    <Pill icon={ClipboardCheck} actions={[{ label: tx('按方案去做'), run: () => runPlan(sessionKey) }]}>
      {tx('方案已批准，下一条消息开始动手')}
    </Pill>
  );
}

/**
 * Warns that other running chats use the same folder. A count already in the session wins over the
 * one asked for here, even when it is 0, which hides the pill.
 */
function SharedRootPill({ sessionKey: sid }: ChatViewProps) {
  const told = useSession(sid, (session) => session.sharedRoot);
  // Empty once the chat has messages or wants a copy. The offer of a separate working copy depends
  // on it, so it can only be taken before the first message and vanishes after the click.
  const root = useSession(sid, ({ project, messages, wantsCopy }) =>
    messages.length > 0 || wantsCopy ? '' : (project ?? ''),
  );
  const found = useAnswer(root, () => corvash().sharedRoot({ sid, root }), useMinute())?.value;
  const n = told ?? (found?.ok && found.others);
  if (!n) return null;
  return (
    <Pill
      icon={Users}
      warns
      actions={[
        root !== '' &&
          !isPhonePage() && { label: tx('用独立工作副本'), run: () => patchSession(sid, { wantsCopy: true }) },
      ]}
    >
      {tx('这个文件夹里还有 {n} 段 Corvash 对话在运行，改的是同一份文件', { n })}
    </Pill>
  );
}

function NoCheckpointPill({ sessionKey }: ChatViewProps) {
  const reason = useSession(sessionKey, (session) => session.noCheckpoint);
  // Remembers the reason, not just the closing: the same reason stays hidden while this component
  // is mounted, another one shows up again.
  const [closed, setClosed] = useState<string>();
  if (!reason || reason === closed) return null;
  const texts = {
    'too-many': tx('文件太多，这一轮没有检查点，文件不能还原'),
    'no-git': tx('没有找到 git，这一轮没有检查点，文件不能还原'),
    git: tx('没能给这一轮留下检查点，文件不能还原'),
  };
  return (
    <Pill icon={History} onClose={() => setClosed(reason)}>
      {texts[reason]}
    </Pill>
  );
}

/**
 * Shows the goal only for a shell whose caps include goals. On phone pages it is display only,
 * without actions.
 */
function GoalBar({ sessionKey }: ChatViewProps) {
  const goal = useSession(sessionKey, (session) => session.goal);
  const running = useSession(sessionKey, (session) => session.running);
  if (!useShell(sessionKey)?.caps.goal || !goal?.objective) return null;
  const { objective, status, tokensUsed = 0, tokenBudget, timeUsedSeconds = 0 } = goal;
  // Typed by status, so a new status doesn't compile until it has a label here.
  const states: Record<KvGoal['status'], string> = {
    ...{ active: tx('进行中'), paused: tx('已暂停'), blocked: tx('被卡住了'), complete: tx('已完成') },
    ...{ usageLimited: tx('额度用完了'), budgetLimited: tx('预算用完了') },
  };
  // With a budget this reads as used / budget; a missing or zero budget leaves just the tokens
  // used.
  const tokens = [tokensUsed, ...(tokenBudget ? [tokenBudget] : [])].map(compactNumber).join(' / ');
  // Goal operations are disabled while a turn is running.
  const action = (op: 'pause' | 'resume' | 'clear', label: string) => ({
    label,
    disabled: running,
    run: () => orThrow(runGoalOp(sessionKey, { op })),
  });
  return (
    <Pill
      icon={Target}
      actions={
        isPhonePage()
          ? []
          : [
              status === 'active' && action('pause', tx('暂停')),
              ['paused', 'blocked', 'usageLimited'].includes(status) && action('resume', tx('继续')),
              action('clear', tx('清除')),
            ]
      }
    >
      <b title={objective}>{objective}</b>
      {states[status]} · {tokens} token · {fmtDuration(timeUsedSeconds * 1000)}
    </Pill>
  );
}

/**
 * The order here is the order on the page. The list never changes at run time, which makes the
 * index a stable key.
 */
const LINES = [
  GoalBar,
  SharedRootPill,
  NoCheckpointPill,
  StoredUndoPill,
  ApprovedPlanPill,
  InterruptedPill,
  StatusPill,
  PrivacyPill,
  TransferPill,
];

export const HubBar = ({ sessionKey }: ChatViewProps) =>
  LINES.map((Line, at) => <Line key={at} sessionKey={sessionKey} />);
