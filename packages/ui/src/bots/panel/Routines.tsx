/*
 * Draws one bot's routines as rows with a schedule, a state and a switch. The section picks the
 * routines out of the bots store; an opened row mounts a detail, and the detail gives way to the
 * form while editing. Typed words are kept under an id outside the form's own state, so the
 * section and the detail check for them when they mount and start with that form open. Changes are
 * sent as calls to the bots, and the rows are drawn from the store, not from what those calls
 * return.
 */
import { skipText } from '@lumivane/ai/bots/routines';
import { dayAndTime, describeSchedule } from '@lumivane/ai/schedules';
import type { BotListEntry, BotRoutine, BotRoutineRun } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Plus } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { specOf, type When, WhenFields, whenOf } from '../../agents/schedules/index.ts';
import { forgetTypedWords, hasTypedWords, useMayDo, useTypedWords } from '../../frame/app/index.ts';
import { ConfirmDialog, IconButton } from '../../kit/controls/index.ts';
import { money } from '../money.ts';
import { RoutineTargetFields, RoutineTargets } from '../settings/index.ts';
import { askBots, botErrorText, openBotChat, tryBots, useBotsStore } from '../store/index.ts';
import { closePanel } from './panel-state.ts';

/**
 * A skipped run, like a status with no case here, ends in the default branch, the only one that
 * reads why. An error that carries a time in again is told as a passing model outage with the time
 * of the next try.
 */
function routineRunStatus({ status, why, again }: BotRoutineRun): string {
  switch (status) {
    case 'running':
      return tx('在跑');
    case 'ok':
      return tx('完成');
    case 'quiet':
      return tx('没有新东西');
    case 'error':
      return again === undefined ? tx('出错') : tx('模型暂时用不了，{time} 再试', { time: dayAndTime(again) });
    case 'expired':
      return tx('等你太久，过期了');
    case 'interrupted':
      return tx('被打断');
    default:
      return why ? skipText(why) : tx('跳过');
  }
}

/**
 * Keyed by the why of a pause. The values are functions so that tx runs at each render and not
 * once when the module loads. A reason without an entry gets a general text in the section.
 */
const PAUSES: Record<string, () => string> = {
  'stop-all': () => tx('随「全部暂停」停下了'),
  absent: () => tx('Bot 离开时停下了'),
  crash: () => tx('让程序崩溃过，停下了'),
  failures: () => tx('连着出错，停下了'),
  import: () => tx('从文件导入的，看过再打开'),
  edited: () => tx('在别处改过，看过再打开'),
  'cost-spike': () => tx('花费突然变高，停下了'),
};

interface RoutineFormProps {
  botId: string;
  /**
   * Left out for a new routine, which makes the form create instead of update.
   */
  routine?: BotRoutine;
  onDone: () => void;
}

/** What is typed into the form of a routine, or into that of a bot's new one. */
const typedId = (id: string): string => `routine ${id}`;

/**
 * A field is present only once it was changed in the form. save relies on that to tell an
 * untouched field from one that was emptied.
 */
interface TypedRoutine extends Partial<Pick<BotRoutine, 'name' | 'prompt' | 'allow'>> {
  when?: When;
}

function RoutineForm({ botId, routine, onDone }: RoutineFormProps) {
  // A new routine has no id yet, so its words are kept under the bot's id: one unfinished new
  // routine per bot.
  const id = typedId(routine?.id ?? botId);
  // Only this: what stayed as it was here may have been changed in another window.
  const [typed, setTyped] = useTypedWords<TypedRoutine>(id, {});
  // React calls whenOf once, without an argument, so the schedule offered for a new routine stays
  // the same from render to render.
  const [usual] = useState(whenOf);
  const stored = { name: '', prompt: '', allow: { hosts: [], sets: [] }, ...routine };
  // Later spreads win: blanks, then the stored routine, then what was typed. With a stored name
  // 'A' and typed { name: '' } the field shows '', not 'A'.
  const { name, prompt, allow, when } = { ...stored, when: routine ? whenOf(routine.spec) : usual, ...typed };
  const change = (patch: TypedRoutine) => setTyped({ ...typed, ...patch });
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  // Serves both cancelling and a successful save. If the words were kept, the form would open
  // again at the next mount.
  function finish(): void {
    forgetTypedWords(id);
    onDone();
  }
  async function save(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    setBusy(true);
    try {
      // A blank name becomes the first 30 characters of the prompt. Spreading splits by code
      // point, so an emoji at the cut is not torn into half a surrogate pair.
      const title = name.trim() || [...prompt.trim()].slice(0, 30).join('');
      if (routine) {
        // The tests look at typed, while the values come from the merged fields. Name and prompt
        // are compared with undefined because an empty string is also a change; a schedule or
        // allow list is an object and therefore truthy. Typing only a new prompt sends { prompt }
        // and nothing else.
        const patch = {
          ...(typed.name !== undefined && { name: title }),
          ...(typed.prompt !== undefined && { prompt }),
          ...(typed.when && { spec: specOf(when) }),
          ...(typed.allow && { allow }),
        };
        await askBots('routines.update', { id: routine.id, patch });
      } else await askBots('routines.create', { name: title, prompt, spec: specOf(when), allow, botId, enabled: true });
      // Reached only when the awaited call succeeded. A failure jumps to the catch, so the form
      // stays open with its words and shows the error.
      finish();
    } catch (failure) {
      setError(botErrorText(failure));
    }
    setBusy(false);
  }
  return (
    <form className="bot-form" onSubmit={save}>
      <textarea
        className="text-input"
        // biome-ignore lint/a11y/noAutofocus: the form was asked for
        autoFocus
        rows={3}
        required
        aria-label={tx('每次做什么')}
        placeholder={tx('每次做什么')}
        value={prompt}
        onChange={(event) => change({ prompt: event.currentTarget.value })}
      />
      <input
        className="text-input"
        aria-label={tx('名字（可以不填）')}
        placeholder={tx('名字（可以不填）')}
        value={name}
        onChange={(event) => change({ name: event.currentTarget.value })}
      />
      <WhenFields when={when} onChange={(changed) => change({ when: changed })} />
      <RoutineTargetFields allow={allow} onChange={(changed) => change({ allow: changed })} />
      {error && (
        <p className="approval-note" role="alert">
          {error}
        </p>
      )}
      <div className="card-actions end">
        <button type="button" className="btn s" onClick={finish}>
          {tx('取消')}
        </button>
        <button type="submit" className="btn p" disabled={busy}>
          {routine ? tx('保存') : tx('创建')}
        </button>
      </div>
    </form>
  );
}

interface RoutineDetailProps {
  routine: BotRoutine;
  /** Whether this computer runs it. */
  mine: boolean;
  /**
   * Hides editing here; running and removing depend on mine and the right to operate.
   */
  readOnly: boolean;
}

function RoutineDetail({ routine, mine, readOnly }: RoutineDetailProps) {
  const mayOperate = useMayDo('operate');
  // Read once at mount: words left over from an earlier visit put the detail straight into the
  // form.
  const [editing, setEditing] = useState(!readOnly && hasTypedWords(typedId(routine.id)));
  const [removing, setRemoving] = useState(false);
  const { id, botId, runs, prompt, allow } = routine;
  // Has to stay below the hooks above, since React needs the same hooks in the same order at each
  // render.
  if (editing) return <RoutineForm botId={botId} routine={routine} onDone={() => setEditing(false)} />;
  // Leaves the panel for the chat that the run wrote to. Skipped runs have their button disabled,
  // so they never get here.
  const open = (chatId: string) => {
    closePanel();
    openBotChat(botId, chatId);
  };
  // The last eight runs are shown, newest first: slice copies, so reverse leaves the stored array
  // as it was. A skipped run shows the time it was due if it has one, the others show when they
  // ran. The cost appears only above zero.
  return (
    <div className="bot-routine-detail">
      <p>{prompt}</p>
      <RoutineTargets allow={allow} />
      {mine && mayOperate && (
        <div className="card-actions">
          <button type="button" className="btn s" onClick={() => void tryBots('routines.runNow', { id, test: true })}>
            {tx('现在跑一次')}
          </button>
          {!readOnly && (
            <button type="button" className="btn s" onClick={() => setEditing(true)}>
              {tx('编辑')}
            </button>
          )}
          <button type="button" className="btn s red" onClick={() => setRemoving(true)}>
            {tx('删除')}
          </button>
        </div>
      )}
      <ul>
        {runs
          .slice(-8)
          .reverse()
          .map((run) => (
            <li key={run.at}>
              <button
                type="button"
                className="chat-link"
                disabled={run.status === 'skipped'}
                onClick={() => open(run.chatId)}
              >
                {dayAndTime((run.status === 'skipped' && run.scheduledAt) || run.at)}
              </button>{' '}
              {[routineRunStatus(run), run.usd > 0 && money(run.usd)].filter(Boolean).join(' · ')}
              {run.error && <small>{run.error}</small>}
            </li>
          ))}
      </ul>
      {removing && (
        <ConfirmDialog
          title={tx('删除「{name}」？', { name: routine.name })}
          message={tx('它不会再运行。以前的结果还留在对话里。')}
          ok={tx('删除')}
          danger
          onDone={(yes) => {
            // Either answer closes the dialog; only a yes sends the removal.
            setRemoving(false);
            if (yes) void tryBots('routines.remove', { id });
          }}
        />
      )}
    </div>
  );
}

export function RoutinesSection({ entry, readOnly }: { entry: BotListEntry; readOnly: boolean }) {
  const botId = entry.bot.id;
  // Selects the stored object itself and filters outside, because a list built in the selector
  // would be a new array at each call.
  const all = useBotsStore(({ routines }) => routines);
  // Oldest first. The filter has already made a new array, so sorting in place does not touch the
  // store.
  const own = Object.values(all)
    .filter((routine) => routine.botId === botId)
    .sort((a, b) => (a.created < b.created ? -1 : 1));
  const [adding, setAdding] = useState(!readOnly && hasTypedWords(typedId(botId)));
  // One routine is open at a time. At mount it is the first in the list with unfinished words, or
  // none.
  const [open, setOpen] = useState(() => own.find(({ id }) => !readOnly && hasTypedWords(typedId(id)))?.id ?? null);
  return (
    <section className="bot-block">
      <header>
        <h3>{tx('例行任务⟨列表⟩')}</h3>
        {!readOnly && (
          <IconButton label={tx('新建例行任务')} aria-expanded={adding} onClick={() => setAdding(!adding)}>
            <Plus size={16} aria-hidden />
          </IconButton>
        )}
      </header>
      {adding && <RoutineForm botId={botId} onDone={() => setAdding(false)} />}
      {own.length === 0 && !adding && <p className="note">{tx('还没有')}</p>}
      {own.map((routine) => {
        const { id, name, spec, enabled, paused, next } = routine;
        // A pause outranks being switched off, which outranks the next time; a next of 0 means no
        // further run. The switch follows the same idea: a routine with enabled true that is
        // paused for 'crash' shows the crash text and an unchecked switch, and flipping it sends
        // enabled: true.
        const state = paused
          ? (PAUSES[paused.why]?.() ?? tx('暂停了'))
          : !enabled
            ? tx('已停用')
            : next > 0
              ? dayAndTime(next)
              : tx('不会再跑');
        return (
          <div key={id} className="bot-routine">
            <div>
              <button
                type="button"
                className="vibe-row-open"
                aria-expanded={open === id}
                onClick={() => setOpen(open === id ? null : id)}
              >
                <span className="bot-row-text">
                  <b>{name}</b>
                  <span className="bot-row-line">
                    {describeSchedule(spec)} · {state}
                  </span>
                </span>
              </button>
              <input
                type="checkbox"
                role="switch"
                className="switch"
                aria-label={tx('启用「{name}」', { name })}
                checked={enabled && !paused}
                aria-checked={enabled && !paused}
                disabled={readOnly}
                onChange={({ currentTarget }) =>
                  void tryBots('routines.update', { id, patch: { enabled: currentTarget.checked } })
                }
              />
            </div>
            {open === id && <RoutineDetail routine={routine} mine={entry.mine} readOnly={readOnly} />}
          </div>
        );
      })}
    </section>
  );
}
