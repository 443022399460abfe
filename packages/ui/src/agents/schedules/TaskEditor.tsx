/*
 * Edits a scheduled task, or makes a new one, in a dialog. What the form shows is the values from
 * its opening, overlaid with what the user has changed since, so a single patch function serves
 * all the fields. The time is kept beside the draft in its own form until saving turns it into a
 * spec. Saving, running now and deleting all go through `finish`, which closes the dialog on
 * success and otherwise leaves it open with the error.
 */
import { normalizePerm } from '@lumivane/ai/guard';
import { dayAndTime } from '@lumivane/ai/schedules';
import type { ScheduledTask, TaskFields } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { folderName } from '@lumivane/core/projects';
import { type FormEvent, useState } from 'react';
import { ApproversNote, cleanErrorText, forgetTypedWords, useMayDo, useTypedWords } from '../../frame/app/index.ts';
import { ConfirmDialog, FormActions, Modal, PickerRow, SwitchRow } from '../../kit/controls/index.ts';
import { defaultPerm } from '../chat/index.ts';
import { permLevels } from '../composer/index.ts';
import { useAiStatus } from '../models/index.ts';
import type { Project } from '../zarize/index.ts';
import { elsewhereText, showTaskChat } from './notices.ts';
import { schedules } from './platform.ts';
import { specOf, type When, WhenFields, whenOf } from './WhenFields.tsx';

/**
 * Counted in characters of the prompt, for a task saved without a name.
 */
const NAME_FROM_PROMPT = 30;

/**
 * The id and the spec are added by `save`.
 */
type Draft = Omit<TaskFields, 'id' | 'spec' | 'chat'>;

/** A cleared field is stored as empty, since one that is left out keeps its former value. */
const draftOf = (task: Partial<ScheduledTask>): Required<Draft> => ({
  name: task.name ?? '',
  prompt: task.prompt ?? '',
  enabled: task.enabled ?? true,
  project: task.project ?? '',
  perm: normalizePerm(task.perm),
  model: task.model ?? null,
  mode: task.mode ?? 'new',
  remind: task.remind ?? false,
  here: false,
});

interface RunFieldsProps {
  draft: Required<Draft>;
  projects: Project[];
  change: (patch: Partial<Draft>) => void;
}

/**
 * Only drawn for a task that runs something. Hiding these fields for a reminder does not clear
 * them, so their values are back when the switch is turned off again.
 */
function RunFields({ draft: { project, perm, model, mode }, projects, change }: RunFieldsProps) {
  // Empty while the status is not there. A project missing from the list likewise gets an option
  // of its own below, so that the picker can still show it.
  const available = useAiStatus()?.available ?? [];
  const folders =
    projects.some(({ path }) => path === project) || !project ? [] : [{ path: project, name: folderName(project) }];
  // The picker's values are strings, so a model travels as JSON. These texts are compared with
  // `chosen`, which means both must write `provider` before `model`.
  const models = available.map(({ provider, id, name }) => ({
    value: JSON.stringify({ provider, model: id }),
    label: name,
  }));
  const chosen = model ? JSON.stringify({ provider: model.provider, model: model.model }) : '';
  // A stored model that is not available now stays in the list under its id; without this the
  // picker would have no option for its value.
  if (model && !models.some(({ value }) => value === chosen)) models.push({ value: chosen, label: model.model });
  return (
    <>
      <PickerRow
        label={tx('项目')}
        value={project}
        options={[
          { value: '', label: tx('不用项目') },
          ...[...folders, ...projects].map(({ path, name }) => ({ value: path, label: name })),
        ]}
        onChange={(value) => change({ project: value })}
      />
      <PickerRow
        label={tx('权限')}
        note={permLevels().find(({ value }) => value === perm)?.note}
        value={perm}
        options={permLevels()}
        onChange={(value) => change({ perm: value })}
      />
      <PickerRow
        label={tx('模型')}
        value={chosen}
        options={[{ value: '', label: tx('默认') }, ...models]}
        onChange={(value) => change({ model: value ? JSON.parse(value) : null })}
      />
      <SwitchRow
        label={tx('每次都在同一段对话里')}
        checked={mode === 'thread'}
        onChange={(on) => change({ mode: on ? 'thread' : 'new' })}
      />
    </>
  );
}

/**
 * For a task with `elsewhere` set, the editor passes `last` without its chat, which leaves out the
 * button to open it.
 */
function LastRun({ last, onLeave }: { last: NonNullable<ScheduledTask['last']>; onLeave: () => void }) {
  const { at, status, error, chat } = last;
  const open = (chatId: string) => {
    onLeave();
    void showTaskChat(chatId);
  };
  return (
    <p className="task-last">
      {tx('上次运行：{time}', { time: dayAndTime(at) })}
      {status === 'running' && <span>{tx('运行中')}</span>}
      {error && <span className="failed">{error}</span>}
      {chat && (
        <button type="button" className="chat-link" onClick={() => open(chat)}>
          {tx('打开对话')}
        </button>
      )}
    </p>
  );
}

interface TaskEditorProps {
  /** None for a new one. */
  task?: ScheduledTask;
  projects: Project[];
  /** The one that a new task starts with. */
  project?: string;
  /**
   * Called after a successful save, run or deletion, and when the user leaves.
   */
  onClose: () => void;
}

export function TaskEditor({ task, projects, project, onClose: onDone }: TaskEditorProps) {
  // Worked out once for the life of the dialog. `save` compares `when` with `first.when` by
  // identity, and a fresh object at each render would make an untouched time look changed.
  const [first] = useState(() => ({
    draft: draftOf(task ?? { project, perm: defaultPerm.get() }),
    when: whenOf(task?.spec),
  }));
  // Tasks have an id each, while all new ones share the same key.
  const typedId = `task ${task?.id ?? ''}`;
  const [typed, setTyped] = useTypedWords<{ draft?: Partial<Draft>; when?: When }>(typedId, {});
  // Holds just the changed fields over the first ones, so a field nobody touched keeps its value
  // from the opening.
  const draft = { ...first.draft, ...typed.draft };
  const when = typed.when ?? first.when;
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  const maySave = useMayDo('approve');
  const mayDelete = useMayDo('operate');
  const [asking, setAsking] = useState<'delete' | 'discard'>();
  // Takes fields and time in one call because both are built from the same `typed`: of two calls
  // in a row, the second would drop what the first one set. Without a second argument the time
  // chosen earlier is kept.
  const change = (patch: Partial<Draft>, changed = typed.when) =>
    setTyped({ draft: { ...typed.draft, ...patch }, ...(changed && { when: changed }) });
  // Drops the typed words first, as they would otherwise be laid over the task when it is next
  // opened.
  const onClose = () => {
    forgetTypedWords(typedId);
    onDone();
  };

  // Takes a function rather than a promise, so that the buttons are disabled before the work
  // begins. What `save` and `runNow` throw arrives here as a rejection and becomes the error text.
  async function finish(action: () => Promise<unknown>): Promise<void> {
    setBusy(true);
    await action().then(onClose, (failure) => setError(cleanErrorText(failure)));
    setBusy(false);
  }

  async function save(): Promise<ScheduledTask> {
    const prompt = draft.prompt.trim();
    if (!prompt) throw new Error(tx('内容不能空着'));
    // Line breaks and runs of blanks become single spaces before the cut. Spreading the string
    // splits it by code point, so an emoji at the limit is not cut in half.
    const name = draft.name.trim() || [...prompt.replace(/\s+/g, ' ')].slice(0, NAME_FROM_PROMPT).join('');
    // A time that has passed may stay, as long as nothing is to run at it.
    const keepsSpec = task && when === first.when && (!draft.enabled || task.spec.kind !== 'once');
    // A kept spec skips `specOf`, which refuses times in the past. A one-time task whose time is
    // over can thus be renamed while it is disabled, but with `enabled` on and the time untouched
    // it reaches that check and the save fails.
    return schedules().save({ ...draft, id: task?.id, name, prompt, spec: keepsSpec ? task.spec : specOf(when) });
  }

  // Saves first, so the run uses what the form shows now. When the run does not start, the changes
  // are stored all the same, and the error keeps the dialog open.
  async function runNow(): Promise<void> {
    const { id, elsewhere } = await save();
    // `elsewhere` comes from the saved task and not from the prop, since the save may have moved
    // the task here.
    if (await schedules().runNow(id)) return;
    throw new Error(elsewhere ? elsewhereText(elsewhere) : tx('现在没有窗口能运行它，请稍后再试'));
  }

  const submit = (event: FormEvent) => {
    event.preventDefault();
    void finish(save);
  };
  // Only a prompt that differs from the first one asks before closing; changes to other fields are
  // dropped without a question. The cancel button calls `onClose` directly and does not ask.
  const leave = () => (draft.prompt === first.draft.prompt ? onClose() : setAsking('discard'));
  // Makes the handler for a confirm dialog: the dialog goes away with either answer, and the
  // action runs on a yes.
  const answer = (action: () => void) => (confirmed: boolean) => {
    setAsking(undefined);
    if (confirmed) action();
  };

  return (
    <Modal title={task ? tx('编辑定时任务') : tx('新建定时任务')} width={500} onClose={leave}>
      <form className="task-editor" onSubmit={submit}>
        <input
          className="text-input"
          aria-label={tx('名称')}
          placeholder={tx('名称')}
          value={draft.name}
          onChange={(event) => change({ name: event.currentTarget.value })}
        />
        <textarea
          className="text-input"
          rows={4}
          aria-label={draft.remind ? tx('提醒的内容') : tx('每次要做的事')}
          placeholder={draft.remind ? tx('提醒的内容') : tx('每次要做的事')}
          value={draft.prompt}
          onChange={(event) => change({ prompt: event.currentTarget.value })}
        />
        <WhenFields
          when={when}
          // Who gives a spent task a new time wants it to run.
          onChange={(changed) => change(task && !task.next ? { enabled: true } : {}, changed)}
        />
        <div className="rows">
          <SwitchRow label={tx('只提醒，不运行')} checked={draft.remind} onChange={(remind) => change({ remind })} />
          {!draft.remind && <RunFields draft={draft} projects={projects} change={change} />}
          {task?.elsewhere && !draft.remind && (
            <SwitchRow
              label={tx('改到现在的书库里运行')}
              note={elsewhereText(task.elsewhere)}
              checked={draft.here}
              onChange={(here) => change({ here })}
            />
          )}
          {task && <SwitchRow label={tx('启用')} checked={draft.enabled} onChange={(enabled) => change({ enabled })} />}
        </div>
        {task?.last && (
          <LastRun last={task.elsewhere ? { ...task.last, chat: undefined } : task.last} onLeave={leave} />
        )}
        {error && (
          <p className="failed" role="alert">
            {error}
          </p>
        )}
        <ApproversNote />
        <FormActions ok={tx('保存')} disabled={busy || !maySave} onCancel={onClose}>
          {task && (
            <span className="task-editor-actions">
              <button type="button" className="btn s" disabled={busy || !mayDelete} onClick={() => setAsking('delete')}>
                {tx('删除')}
              </button>
              <button type="button" className="btn s" disabled={busy || !maySave} onClick={() => finish(runNow)}>
                {tx('立即运行')}
              </button>
            </span>
          )}
        </FormActions>
      </form>
      {asking === 'delete' && task && (
        <ConfirmDialog
          title={tx('删除定时任务「{name}」？', { name: task.name })}
          message={tx('它留下的对话不会删除。')}
          ok={tx('删除')}
          danger
          onDone={answer(() => finish(() => schedules().remove(task.id)))}
        />
      )}
      {asking === 'discard' && (
        <ConfirmDialog
          title={tx('不保存就关闭？')}
          message={tx('刚写的内容会丢掉。')}
          ok={tx('不保存')}
          danger
          cancelFirst
          onDone={answer(onClose)}
        />
      )}
    </Modal>
  );
}
