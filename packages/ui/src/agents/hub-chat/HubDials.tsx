// Shell, model, effort and options: all from the catalog's descriptors and the shell's own list.
import type { CatalogShell, Harness, OptDescriptor, OptIcon, ShellModels } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Gauge, Globe, ScrollText, Settings, Shield, SlidersHorizontal, Sparkles, Type, Zap } from 'lucide-react';
import { useMemo, useState } from 'react';
import { cleanErrorText, type Icon, isSendKey, openSettings, useAppStore } from '../../frame/app/index.ts';
import { Picker } from '../../kit/controls/index.ts';
import { useSession } from '../chat/index.ts';
import { attempt, Dial, DialItem, EffortDial } from '../composer/index.ts';
import { offeredModels, shownChoice, stateMark, tierChoices, tierLabels, useHub } from '../hub/index.ts';
import { effortLabel } from '../models/index.ts';
import { chooseHubShell, isMet, modelChoice, modelOf, resolveShellModel, useShell, useShellModels } from './choice.ts';
import { ShellBadge, ShellChoiceGrid } from './shells.tsx';
import { targetLabel, useTransferTargets } from './transfer/targets.ts';

/**
 * The first character must be a letter or digit and at most 127 more may follow, so a name cannot
 * be empty, start with a hyphen or contain a space. `vendor/model:tag` passes.
 */
const CUSTOM_MODEL = /^[A-Za-z0-9][\w.:/@[\]-]{0,127}$/;

/**
 * Typed by `OptIcon`, so an icon name added to that type without an entry here fails type
 * checking.
 */
const ICONS: Record<OptIcon, Icon> = {
  ...{ zap: Zap, gauge: Gauge, scroll: ScrollText, text: Type },
  ...{ shield: Shield, sparkles: Sparkles, globe: Globe },
};

/**
 * `list` may be undefined, and the dials below then still render with what they have. In `choose`
 * a key that is present with the value undefined clears that setting, which is how the switch, the
 * picker and the effort dial unset things.
 */
interface DialsProps {
  shell: CatalogShell;
  harness: Harness;
  list?: ShellModels;
  choose: (choice: Partial<Harness>) => void;
}

/**
 * Takes a typed model name on the send key. The name is first resolved against the listed models,
 * and what that gives is picked rather than the raw text.
 */
function ModelName({ list, pick }: { list: ShellModels; pick: (id: string) => void }) {
  const [error, setError] = useState('');
  function take(name: string): void {
    try {
      pick(resolveShellModel(name, list.models));
    } catch (thrown) {
      // Reached when the name did not resolve. It then goes through exactly as typed, provided
      // that the list accepts custom names and the pattern matches; otherwise the resolver's own
      // message is shown until the next edit.
      if (list.custom && CUSTOM_MODEL.test(name)) pick(name);
      else setError(cleanErrorText(thrown));
    }
  }
  return (
    <>
      <input
        className="text-input dial-search"
        placeholder={tx('输入模型名，回车确定')}
        aria-label={tx('模型名')}
        onChange={() => setError('')}
        onKeyDown={(event) => {
          // Trimming makes a name of blanks count as empty, and the return below leaves the key's
          // default action alone for it and for ordinary typing.
          const name = event.currentTarget.value.trim();
          if (!isSendKey(event) || !name) return;
          event.preventDefault();
          take(name);
        }}
      />
      {error && (
        <p className="dial-none" role="alert">
          {error}
        </p>
      )}
    </>
  );
}

interface ShellChoiceProps extends Pick<DialsProps, 'shell' | 'choose'> {
  sessionKey: string;
  close: () => void;
  toSettings: () => void;
}

/** A conversation that has begun is transferred to the chosen shell. */
function ShellChoice({ sessionKey, shell, choose, close, toSettings }: ShellChoiceProps) {
  const { catalog, shells } = useHub();
  // Decides what a pick means: with no messages it is just a setting, and from the first message
  // on it moves the conversation.
  const hasBegun = useSession(sessionKey, ({ messages }) => messages.length > 0);
  const { targets, refusal, busy, go } = useTransferTargets(sessionKey, hasBegun);
  // The tests run in order. A refusal for the whole conversation shows as a toast, a target that
  // exists but is not `ok` leads to the settings, and what remains starts the transfer. The menu
  // closes after a transfer only if `go` gives a truthy result, so a failed one leaves the choice
  // open.
  function pick(id: string): void {
    if (!hasBegun) choose({ shell: id });
    else if (refusal) useAppStore.getState().showToast(refusal);
    else if (targets?.some((target) => target.shell === id && !target.ok)) toSettings();
    else void go(id).then((moved) => moved && close());
  }
  return (
    <ShellChoiceGrid
      label={hasBegun ? tx('外壳（换一个就带着历史转接过去）') : tx('外壳')}
      value={shell.id}
      options={catalog.map((each) => {
        const info = shells.find(({ id }) => id === each.id);
        const target = targets?.find((option) => option.ok && option.shell === each.id);
        // A usable transfer target describes itself first; without one the shell's state is the
        // title, and without `info` there is none.
        const title = target ? targetLabel(target) : info && stateMark(each, info).text;
        // A shell is busy while its info is missing, while the transfer to it runs, or, in a begun
        // conversation, until either the targets or a refusal are known. The current shell is
        // exempt from that last wait.
        const waits = !info || busy === each.id || (hasBegun && !targets && !refusal && each.id !== shell.id);
        return { id: each.id, label: each.name, title, busy: waits, off: info && info.state !== 'ok' };
      })}
      onChange={pick}
      onOff={toSettings}
    />
  );
}

/**
 * Shell, model and settings in one menu. Picking a model closes the menu before the choice is
 * applied.
 */
function ModelMenu(props: DialsProps & Pick<ShellChoiceProps, 'sessionKey' | 'close'>) {
  const { sessionKey, shell, harness, list, choose, close } = props;
  const choices = tierChoices.use()[shell.id];
  const pick = (id: string) => {
    close();
    // The `!` holds because rows that pass an id come from `offered`, which is empty without a
    // list, and both the default row and the name field check `list` themselves.
    choose(modelChoice(shell, harness, list!, id));
  };
  const toSettings = () => {
    close();
    openSettings('corvash');
  };
  const offered = list ? offeredModels(list) : [];
  const usual = modelOf(list);
  // A chosen model that is no longer offered gets a checked row of its own at the end of the list,
  // so the current choice stays visible.
  const isListed = !harness.model || offered.some(({ id }) => id === harness.model);
  // Gives each tier the offered model that is shown for it, and drops a tier whose model is not
  // offered. Without a list `offered` is empty, so the callback that reads `list!` does not run.
  const tiers = tierLabels().flatMap(([tier, label]) => {
    const model = offered.find(({ id }) => id === shownChoice(list!, tier, choices?.[tier]));
    return model ? [{ label, ...model }] : [];
  });
  return (
    <>
      <ShellChoice sessionKey={sessionKey} shell={shell} choose={choose} close={close} toSettings={toSettings} />
      <div className="menu-heading">{tx('模型')}</div>
      <div className="dial-list">
        <DialItem
          label={tx('外壳默认')}
          aside={usual?.resolved ? usual.name : undefined}
          checked={!harness.model}
          onPick={() => (list ? pick('default') : close())}
        />
        {tiers.map(({ label, id, name }) => (
          <DialItem key={label} label={label} aside={name} checked={false} onPick={() => pick(id)} />
        ))}
        {offered
          .filter(({ id }) => id !== 'default')
          .map(({ id, name }) => (
            <DialItem key={id} label={name} checked={id === harness.model} onPick={() => pick(id)} />
          ))}
        {!isListed && <DialItem label={harness.model!} checked onPick={close} />}
      </div>
      {list && <ModelName list={list} pick={pick} />}
      <hr className="menu-sep" />
      <DialItem icon={Settings} label={tx('Corvash 设置…')} onPick={toSettings} />
    </>
  );
}

function ShellEffort({ shell, harness, list, choose }: DialsProps) {
  // The levels belong to the model in use, so they change with it, and without a list there are
  // none.
  const levels = modelOf(list, harness.model)?.efforts ?? [];
  const { ultra, topCost } = shell.effort;
  // Here Ultra stands in place of a level: the dial shows it and marks no level. Picking a level
  // then clears `ultra` in the same choice, or the dial would go on showing Ultra.
  const isReplaced = ultra === 'replaces' && harness.ultra;
  // A stored effort that this model does not have counts as no choice. With levels `low` and
  // `high` and a stored `max`, `chosen` is undefined and the dial shows the default label.
  const chosen = levels.find((level) => level === harness.effort);
  // The cost note belongs to the last level alone: with `low`, `high` it is given for `high` and
  // for nothing else. A truthy result also proves that `topCost` exists, which the `!` below
  // relies on.
  const costOf = (level?: string) => (level && level === levels.at(-1) ? topCost : undefined);
  return (
    <EffortDial
      levels={levels}
      chosen={isReplaced ? null : chosen}
      value={isReplaced ? 'Ultra' : chosen ? effortLabel(chosen) : tx('默认')}
      detail={costOf(chosen) && tx(topCost!.label)}
      more={(level) => (costOf(level) ? { note: tx(topCost!.note) } : undefined)}
      onPick={(level) => choose({ effort: level, ...(isReplaced && { ultra: undefined }) })}
    />
  );
}

/**
 * One row of the options menu, a switch or a picker as the descriptor's `control` says. It reads
 * and writes the harness field named by the descriptor's `key`.
 */
function Option({ option, harness, list, choose }: DialsProps & { option: OptDescriptor }) {
  const { key, control, label, note, choices, inherit = '默认', on = true } = option;
  const model = modelOf(list, harness.model);
  // An option with thread scope is open to change until the harness holds a session, and locked
  // from then on.
  const isFixed = option.scope === 'thread' && Boolean(harness.session);
  const disabled = isFixed || !isMet(option, model);
  const OptionIcon = ICONS[option.icon];
  // Undefined means not set: the switch is off and the picker selects its `''` entry, labelled
  // with `inherit`. Turning off or picking that entry sends undefined again, while turning on
  // sends `on`, which is true unless the descriptor gives another value.
  const value = harness[key];
  // The reasons go by precedence. A begun conversation outranks an unsupported model, and the
  // descriptor's note appears only when neither applies.
  const why = isFixed ? tx('对话开始后不能再改') : disabled ? tx('所选模型不支持这项设置') : note && tx(note);

  // Fixed choices carry labels that need translating. The two named sources below fill the list
  // from the model data instead, and those names are shown as they are.
  let offered = Array.isArray(choices) ? choices.map((choice) => ({ ...choice, label: tx(choice.label) })) : [];
  if (choices === 'modelServiceTiers')
    offered = (model?.tiers ?? []).map(({ id, name }) => ({ value: id, label: name }));
  if (choices === 'otherModels') {
    // The model in use is left out along with `default`, so that this option cannot name the same
    // model twice.
    const others = (list?.models ?? []).filter(({ id }) => id !== 'default' && id !== harness.model);
    offered = others.map(({ id, name }) => ({ value: id, label: name }));
  }
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: it holds a switch or a picker
    <label className="dial-setting hub-option" data-disabled={disabled}>
      <OptionIcon size={16} aria-hidden />
      <span>
        {tx(label)}
        {why && <small>{why}</small>}
      </span>
      {control === 'switch' ? (
        <input
          type="checkbox"
          role="switch"
          className="switch"
          disabled={disabled}
          checked={Boolean(value)}
          aria-checked={Boolean(value)}
          onChange={() => choose({ [key]: value ? undefined : on })}
        />
      ) : (
        <Picker
          title={tx(label)}
          disabled={disabled}
          value={String(value ?? '')}
          options={[{ value: '', label: tx(inherit) }, ...offered]}
          onChange={(picked) => choose({ [key]: picked || undefined })}
        />
      )}
    </label>
  );
}

function OptionsDial(props: DialsProps) {
  const { shell, harness, list } = props;
  // An unmet option disappears only if its descriptor says `hide`; the others stay in the list,
  // and `Option` disables them and says why.
  const shown = shell.opts.filter(
    (option) => option.needs?.unmet !== 'hide' || isMet(option, modelOf(list, harness.model)),
  );
  if (shown.length === 0) return null;
  // Counts the shown options with a truthy value. With two of them set the dial reads `2` and its
  // detail joins their labels; with none it has no value.
  const set = shown.filter(({ key }) => harness[key]);
  const rows = (wanted: OptDescriptor['group']) =>
    shown
      .filter(({ group }) => group === wanted)
      .map((option) => <Option key={option.key} option={option} {...props} />);
  return (
    <Dial
      name={tx('外壳选项')}
      value={set.length > 0 ? String(set.length) : ''}
      detail={set.map(({ label }) => tx(label)).join(tx('、')) || undefined}
      icon={SlidersHorizontal}
      className="effort-dial hub-options"
    >
      {() => (
        <>
          {rows('main')}
          {rows('advanced').length > 0 && <div className="menu-heading">{tx('高级')}</div>}
          {rows('advanced')}
        </>
      )}
    </Dial>
  );
}

/**
 * Brings the session, the shell and its model list together and hands them to the three dials as
 * one set of props, so that they agree on the current model.
 */
export function HubDials({ sessionKey }: { sessionKey: string }) {
  const shell = useShell(sessionKey);
  const harness = useSession(sessionKey, (session) => session.harness);
  const actual = useSession(sessionKey, (session) => session.actualModel);
  const list = useShellModels(shell?.id);
  // `Dial` takes its icon as a component. Without the memo each render would make a new component
  // type, and React would remount the badge every time.
  const Badge = useMemo(() => () => <ShellBadge shell={shell} size={16} />, [shell]);
  // Must stay below the hooks, which have to run in the same order on each render.
  if (!shell || !harness) return null;
  const choose = (choice: Partial<Harness>) => void attempt(() => chooseHubShell(sessionKey, choice));
  const props = { shell, harness, list, choose };
  const model = modelOf(list, harness.model);
  // A chosen model shows its listed name, or its raw id when no entry is found. With no choice a
  // name appears only if the default is `resolved`; otherwise the dial shows the shell alone.
  const name = harness.model ? (model?.name ?? harness.model) : model?.resolved && model.name;
  return (
    <>
      <Dial
        name={tx('外壳和模型')}
        value={name ? `${shell.name} · ${name}` : shell.name}
        detail={actual && tx('实际使用的模型：{model}', { model: actual })}
        icon={Badge}
        className="model-dial"
      >
        {(close) => <ModelMenu {...props} sessionKey={sessionKey} close={close} />}
      </Dial>
      <ShellEffort {...props} />
      <OptionsDial {...props} />
    </>
  );
}
