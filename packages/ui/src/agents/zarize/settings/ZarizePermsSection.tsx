/*
 * Edits the permission rules for chats, the default level of new ones and the command sandbox.
 * Rules and sandbox state are held by the agent and change through `ask`, while the default level
 * is a shared setting written directly. Each rule list keeps only the text being typed; its saved
 * rules come from the section above it.
 */
import type { PermRuleChange, PermRules } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import { IconButton, isComposing, isWindowLeft, PickerRow, Section, SwitchRow } from '../../../kit/controls/index.ts';
import { defaultPerm } from '../../chat/index.ts';
import { permLevels } from '../../composer/index.ts';
import { useAnswer } from './use-answer.ts';

interface PermRuleListProps {
  /**
   * Names the list a change applies to, and is also a class name for styling.
   */
  kind: keyof PermRules;
  name: string;
  rules: string[];
  /**
   * Only the placeholder of the empty input; it is never added as a rule.
   */
  example: string;
  /** Tells whether it was saved. */
  onChange: (change: PermRuleChange) => Promise<boolean>;
}

function PermRuleList({ kind, name, rules, example, onChange }: PermRuleListProps) {
  const [text, setText] = useState('');
  // Reached by Enter and by leaving the field, but not by an Enter that belongs to an input
  // method's composition, nor when isWindowLeft holds for the blur.
  const add = async () => {
    const rule = text.trim();
    if (rule === '') return;
    // Emptied before the await, so that a blur following Enter finds no text and doesn't add the
    // rule again.
    setText('');
    // A rule already in the list counts as done: the input stays empty and nothing is sent.
    if (rules.includes(rule) || (await onChange({ op: 'add', list: kind, rule }))) return;
    // A rule that wasn't saved returns to the input, unless something new was typed meanwhile,
    // which takes precedence.
    setText((next) => next || rule);
  };
  return (
    <div className={`perm-rules ${kind}`}>
      <h4>
        <i />
        {name}
        {rules.length > 0 && <small>{rules.length}</small>}
      </h4>
      {rules.map((rule) => (
        <div key={rule} className="perm-rule">
          <code>{rule}</code>
          <IconButton label={tx('删除')} onClick={() => void onChange({ op: 'remove', list: kind, rule })}>
            <X size={14} aria-hidden />
          </IconButton>
        </div>
      ))}
      <label className="perm-rule">
        <Plus size={14} aria-hidden />
        <input
          aria-label={name}
          placeholder={example}
          spellCheck={false}
          autoCapitalize="off"
          autoCorrect="off"
          autoComplete="off"
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
          onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && void add()}
          onBlur={(event) => isWindowLeft(event) || void add()}
        />
      </label>
    </div>
  );
}

export function ZarizePermsSection() {
  const [rules, ask] = useAnswer((agent) => agent.permRules());
  const perm = defaultPerm.use();
  if (!rules) return null;
  const levels = permLevels();
  // Listed in the order of precedence the note tells: deny, then ask, then allow. The first item
  // is also the key into `rules`.
  const lists = [
    ['deny', tx('禁止'), 'Bash(git push *)'],
    ['ask', tx('询问'), 'Read(.env)'],
    ['allow', tx('允许'), 'Bash(npm test)'],
  ] as const;
  return (
    <Section title={tx('Zarize 权限')} note={tx('规则对所有对话生效：禁止先于询问，询问先于允许。* 代表任意文字。')}>
      <PickerRow
        label={tx('新对话默认')}
        note={levels.find(({ value }) => value === perm)?.note}
        value={perm}
        options={levels}
        onChange={(value) => defaultPerm.set(value)}
      />
      {lists.map(([kind, name, example]) => (
        <PermRuleList
          key={kind}
          kind={kind}
          name={name}
          rules={rules[kind]}
          example={example}
          onChange={(change) => ask((agent) => agent.permRules(change))}
        />
      ))}
    </Section>
  );
}

/** Only on a computer that has the sandbox. */
export function SandboxSection() {
  // Nothing is drawn until the agent has answered. Each switch sends only its own field, so
  // turning the sandbox off doesn't send a change to `net`; that switch is merely disabled and
  // still shows its value.
  const [sandbox, ask] = useAnswer((agent) => agent.sandbox());
  if (!sandbox?.supported) return null;
  return (
    <Section title={tx('命令沙箱')}>
      <SwitchRow
        label={tx('在沙箱里运行命令')}
        note={tx('命令只能改动项目文件夹里的东西')}
        checked={sandbox.on}
        onChange={(on) => void ask((agent) => agent.sandbox({ on }))}
      />
      <SwitchRow
        label={tx('沙箱里的命令可以联网')}
        checked={sandbox.net}
        disabled={!sandbox.on}
        onChange={(net) => void ask((agent) => agent.sandbox({ net }))}
      />
    </Section>
  );
}
