/*
 * Edits the profiles that decide what the model receives in these chats: the system prompt, the
 * ticked tools and the tool groups. One answer from the agent feeds the whole section, and changes
 * go back through `ask`. Ticks and switches are sent at once, while the prompt is typed locally
 * and saved after a pause.
 */
import type { BareConfig, BareInfo, BareProfileChange } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { Pencil, Plus, Trash2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { forgetTypedWords, useTypedWords } from '../../../frame/app/index.ts';
import {
  ConfirmDialog,
  IconButton,
  Picker,
  PromptDialog,
  Row,
  Section,
  SwitchRow,
} from '../../../kit/controls/index.ts';
import { GrowingTextBox } from '../../composer/index.ts';
import { compactNumber } from '../../thread/index.ts';
import { useAnswer } from './use-answer.ts';

/**
 * In milliseconds, counted from the last change of the text.
 */
const TYPING_PAUSE = 500;

interface SystemPromptProps {
  /** Under which it is kept until it is saved. */
  id: string;
  stored: string;
  /**
   * The default prompt, which the reset button puts back; the button is off while the text already
   * equals it.
   */
  usual: string;
  /**
   * Resolves to false when the text was not saved; it is then remembered as refused and its typed
   * words are kept.
   */
  save: (system: string) => Promise<boolean>;
}

/** Saves after a pause in typing, and at once when it is left or goes away. */
function SystemPrompt({ id, stored, usual, save }: SystemPromptProps) {
  const [text, setText] = useTypedWords(id, stored);
  // Holds the text of the newest render, so that a flush resuming after its await, or the cleanup
  // on unmount, can compare with what is there now.
  const latest = useRef(text);
  latest.current = text;
  // The text whose save is under way, or undefined when there is none.
  const sent = useRef<string>(undefined);
  const refused = useRef<string>(undefined);
  // Replaced on every render, because the unmount effect is set up only once and would otherwise
  // keep calling the first version with the first text.
  const flush = useRef(async () => {});
  flush.current = async () => {
    // Leaving the box while the timer's save is still under way would otherwise send the same text
    // twice.
    if (text === sent.current) return;
    // Text equal to `stored` still has to go out while another save is under way. With "A" stored
    // and "AB" being saved, going back to "A" must send "A", or "AB" would remain.
    if (text !== stored || sent.current !== undefined) {
      sent.current = text;
      const isSaved = await save(text);
      // A later flush may have sent newer text meanwhile: when "AB" returns after "ABC" went out,
      // the mark for "ABC" must stay.
      if (sent.current === text) sent.current = undefined;
      refused.current = isSaved ? undefined : text;
      if (!isSaved) return;
    }
    // The kept words are dropped only if nothing was typed during the save; otherwise the newer
    // text would lose its copy.
    if (latest.current === text) forgetTypedWords(id);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: every change of the text begins the pause anew
  useEffect(() => {
    // This also runs after mounting. If the text equals what is stored, nothing is saved and only
    // the kept words are forgotten.
    const timer = setTimeout(() => void flush.current(), TYPING_PAUSE);
    return () => clearTimeout(timer);
  }, [text]);
  // What the disk has refused waits for this profile: another one may be in use by now.
  useEffect(() => () => void (latest.current === refused.current || flush.current()), []);
  const placeholders = { folder: mt('{{项目文件夹}}', '{{project folder}}'), today: mt('{{今天}}', '{{today}}') };
  return (
    <div className="bare-prompt">
      <Row label={tx('系统提示词')} note={tx('{folder} 和 {today} 会换成实际的值，其余原样发出', placeholders)}>
        <button type="button" className="btn s" disabled={text === usual} onClick={() => setText(usual)}>
          {tx('恢复默认')}
        </button>
      </Row>
      <GrowingTextBox
        className="text-input"
        aria-label={tx('系统提示词')}
        value={text}
        onChange={setText}
        onBlur={() => void flush.current()}
      />
    </div>
  );
}

function Profiles({ info, change }: { info: BareInfo; change: (change: BareProfileChange) => void }) {
  // Names the open dialog and, for add and rename, also the key of the change: entering "Short"
  // while adding gives { add: 'Short' }.
  const [asking, setAsking] = useState<'add' | 'rename' | 'remove' | null>(null);
  // A profile with an empty name gets the default label. The length of this list also keeps delete
  // off when fewer than two profiles exist.
  const options = info.profiles.map(({ id, name }) => ({ value: id, label: name || tx('默认') }));
  const name = options.find(({ value }) => value === info.active)?.label ?? '';
  // Null means the dialog was cancelled: it closes and nothing is sent.
  const answer = (wanted: BareProfileChange | null) => {
    setAsking(null);
    if (wanted) change(wanted);
  };
  return (
    <Row label={tx('配置')} note={tx('选中的配置用于所有 Reruvovid 对话')}>
      <span className="bare-profiles">
        <Picker title={tx('配置')} value={info.active} options={options} onChange={(use) => change({ use })} />
        <IconButton label={tx('新建配置')} onClick={() => setAsking('add')}>
          <Plus size={15} aria-hidden />
        </IconButton>
        <IconButton label={tx('重命名')} onClick={() => setAsking('rename')}>
          <Pencil size={14} aria-hidden />
        </IconButton>
        <IconButton label={tx('删除')} disabled={options.length < 2} onClick={() => setAsking('remove')}>
          <Trash2 size={14} aria-hidden />
        </IconButton>
      </span>
      {(asking === 'add' || asking === 'rename') && (
        <PromptDialog
          title={asking === 'add' ? tx('新建配置') : tx('重命名')}
          initial={asking === 'add' ? '' : name}
          ok={tx('保存')}
          onDone={(text) => answer(text === null ? null : { [asking]: text })}
        />
      )}
      {asking === 'remove' && (
        <ConfirmDialog
          title={tx('删除「{title}」？', { title: name })}
          message={tx('它的提示词和工具选择会被删除，不能恢复。')}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => answer(confirmed ? { remove: info.active } : null)}
        />
      )}
    </Row>
  );
}

export function BareProfileSection() {
  const [info, ask] = useAnswer((agent) => agent.bareConfig());
  if (!info) return null;
  const { config, tools, tokens } = info;
  const set = (change: Partial<BareConfig>) => ask((agent) => agent.setBareConfig(change));
  // Starts from the tools the agent holds now, not from those last drawn. Taking the name out
  // first prevents duplicates: with [a, b], ticking b gives [a, b] and unticking it gives [a].
  const tick = (name: string, on: boolean) =>
    ask(async (agent) => {
      const others = (await agent.bareConfig()).config.tools.filter((tool) => tool !== name);
      return agent.setBareConfig({ tools: on ? [...others, name] : others });
    });
  // Only groups the agent lists get a switch, and the phone group also needs `info.phone`. For a
  // group the config leaves unset, the switch shows on for `widget` and off for the others; an
  // explicit false stays off.
  const groups = (
    [
      ['app', tx('书库工具')],
      ['mcp', tx('MCP 连接器')],
      ['browser', tx('浏览器')],
      ['desktop', tx('操作电脑')],
      ['phone', tx('手机操作'), tx('phone_ 开头的那组：在手机的后台屏上打开、读取、操作 App')],
      ['widget', tx('交互组件')],
    ] as const
  ).filter(([group]) => info.groups.includes(group) && (group !== 'phone' || info.phone));
  // The prompt box is keyed by the active profile, so switching mounts a new one whose refs don't
  // carry over a save or refusal from the profile before.
  return (
    <Section
      title="Reruvovid"
      note={tx('模型只收到这里的提示词、勾选的工具和对话本身：每次请求先带约 {bare} 个 token，Revazez 约 {full} 个。', {
        bare: compactNumber(tokens.bare),
        full: compactNumber(tokens.full),
      })}
    >
      <Profiles info={info} change={(change) => void ask((agent) => agent.bareProfile(change))} />
      <SystemPrompt
        key={info.active}
        id={`bare-prompt:${info.active}`}
        stored={config.system}
        usual={info.defaults.system}
        save={(system) => set({ system })}
      />
      <fieldset className="bare-tools">
        <legend>{tx('工具')}</legend>
        {tools.map(({ name, label, description }) => (
          <label key={name} title={description}>
            <input
              type="checkbox"
              checked={config.tools.includes(name)}
              onChange={(event) => void tick(name, event.currentTarget.checked)}
            />
            {label}
            <code>{name}</code>
          </label>
        ))}
      </fieldset>
      {groups.map(([group, label, note]) => (
        <SwitchRow
          key={group}
          label={label}
          note={note}
          checked={config[group] ?? group === 'widget'}
          onChange={(on) => void set({ [group]: on })}
        />
      ))}
    </Section>
  );
}
