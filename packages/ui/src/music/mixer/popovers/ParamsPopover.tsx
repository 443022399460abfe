/*
 * Lists an effect's automatable parameters as sliders with number fields, and adds file or
 * sidechain fields where the effect has them. Values pass through two conversions: `factor` turns
 * stored units into shown ones, and the position functions map shown values to 0–1 along the bar.
 * Drags, keys and typed numbers all return through `store` in ParamRow, which undoes the first
 * conversion. The popover passes each row both the base value and the current one.
 */
import { translated, tx } from '@lumivane/core/i18n';
import { type AutomatableParam, type EffectNode, fileOfEffect, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { inForceText, useInForce } from '../../automation/model/index.ts';
import { useRow } from '../../mirror/index.ts';
import { canEditProject, reportMusicError } from '../../session/index.ts';
import { clamp } from '../../state/index.ts';
import { keyStep, paramHandle, useDragValue, type ValueHandle } from '../controls/index.ts';
import { describeInsert, useEffects } from '../slots/index.ts';
import { EffectFileField } from './EffectFileField.tsx';
import { SidechainFields } from './SidechainFields.tsx';

interface Scale {
  unit: string;
  min: number;
  max: number;
  /** Whether equal ways are equal factors. */
  log: boolean;
  /** From the stored value to the shown one. */
  factor: number;
  /** Only whole numbers are stored. */
  whole: boolean;
}

/** Times in samples are shown in milliseconds. */
function scaleOf({ unit, min, max, curve }: AutomatableParam, sampleRate: number): Scale {
  // At 48,000 Hz one sample is 1/48 ms, so 480 samples show as 10 ms.
  const factor = unit === 'samples' ? 1000 / sampleRate : 1;
  // A logarithmic scale divides by `min`, so a range that starts at zero or below is drawn
  // linearly.
  const log = curve === 'log' && min > 0;
  return {
    unit: unit === 'samples' ? 'ms' : unit,
    min: min * factor,
    max: max * factor,
    log,
    factor,
    whole: unit === 'samples',
  };
}

/**
 * On a log scale from 20 to 20,000, the value 200 sits at log 10 / log 1000, a third of the way
 * along.
 */
const toPosition = ({ min, max, log }: Scale, value: number) =>
  log ? Math.log(value / min) / Math.log(max / min) : (value - min) / (max - min);
/**
 * The inverse of `toPosition`: halfway along the same scale is 20 × √1000, about 632.
 */
const fromPosition = ({ min, max, log }: Scale, position: number) =>
  log ? min * (max / min) ** position : min + (max - min) * position;

/** As many digits as an ear can tell. */
const rounded = (value: number) => Number(value.toPrecision(Math.abs(value) >= 1000 ? 4 : 3));

interface ParamRowProps {
  project: ProjectClient;
  param: AutomatableParam;
  scale: Scale;
  /** As it is stored, and as it is in the hand. */
  stored: number;
  own: number;
  handle: ValueHandle;
  disabled: boolean;
}

function ParamRow({ project, param, scale, stored, own, handle, disabled }: ParamRowProps) {
  const label = translated(param.name);
  // Own, stored and step are all in stored units here; the result is scaled only for display.
  const inForce = useInForce(project, param.target, { own, stored, step: (param.max - param.min) / 1e5 });
  const isAutomated = inForce.own !== undefined;
  const value = own * scale.factor;
  const shown = String(rounded(value));
  // What is in force now, which under automation can differ from the row's own value in `shown`.
  const heard = String(rounded(inForce.value * scale.factor));
  const [text, setText] = useState(shown);
  // Any change of the value from elsewhere, such as a drag, replaces the text in the field.
  useEffect(() => setText(shown), [shown]);
  // Takes a shown value, limits and rounds it in shown units, then converts it back. For a time at
  // 48,000 Hz, 12.345 ms is rounded to 12.3, which is 590.4 samples and stored as 590.
  const store = (next: number) => {
    const stored = rounded(clamp(next, scale.min, scale.max)) / scale.factor;
    return scale.whole ? Math.round(stored) : stored;
  };
  // Lets callers work in shown units; the handle underneath still receives stored ones.
  const scaled: ValueHandle = {
    ...handle,
    move: (next) => handle.move(store(next)),
    set: (next, ungrouped) => handle.set(store(next), ungrouped),
  };
  // A value outside the range counts as the nearest end, so key steps start from there.
  const position = clamp(toPosition(scale, value), 0, 1);
  const drag = useDragValue({
    value,
    toPosition: (of) => toPosition(scale, of),
    fromPosition: (at) => fromPosition(scale, at),
    // The fallback keeps the travel above zero when the element reports no width.
    travel: (element) => element.clientWidth || 140,
    axis: 'x',
    reset: param.default * scale.factor,
    handle: scaled,
    disabled,
  });
  const onKeyDown = (event: KeyboardEvent) => {
    // Steps are shares of the bar, not of the value: the small one moves a linear 0–100 range by
    // 0.5, and a log range by an equal factor each time.
    const step = keyStep(event, { small: 0.005, large: 0.05 });
    if (step === 0 || disabled) return;
    event.preventDefault();
    event.stopPropagation();
    scaled.set(fromPosition(scale, clamp(position + step, 0, 1)), false);
  };
  const commit = () => {
    // Accepts a typographic minus and a decimal comma, so "−3,5" is read as -3.5.
    const typed = Number(text.trim().replace('−', '-').replace(',', '.'));
    // An empty text needs its own check because `Number('')` is 0. Unchanged text is not stored,
    // since it is already rounded and would cost the value its finer digits.
    if (text.trim() === '' || !Number.isFinite(typed) || text === shown) setText(shown);
    else scaled.set(typed, false);
  };
  const said = inForceText(`${heard} ${scale.unit}`.trim(), isAutomated ? `${shown} ${scale.unit}`.trim() : undefined);
  // The bar's fill follows the value in force, while the number field and `aria-valuenow` keep the
  // row's own value. Enter only blurs the field, so the commit happens in one place.
  return (
    <div className="mu-mx-param" data-param={param.target.kind === 'insert' ? param.target.param : undefined}>
      <span>{label}</span>
      <div
        {...drag}
        role="slider"
        tabIndex={disabled ? undefined : 0}
        aria-label={label}
        aria-valuemin={scale.min}
        aria-valuemax={scale.max}
        aria-valuenow={rounded(value)}
        aria-valuetext={said}
        title={isAutomated ? said : undefined}
        aria-disabled={disabled}
        className={`mu-mx-bar${disabled ? ' off' : ''}${isAutomated ? ' auto' : ''}`}
        onKeyDown={onKeyDown}
      >
        <i style={{ width: `${clamp(toPosition(scale, inForce.value * scale.factor), 0, 1) * 100}%` }} />
      </div>
      <input
        className="mu-mx-num"
        inputMode="decimal"
        aria-label={`${label} (${scale.unit || tx('数值')})`}
        value={text}
        disabled={disabled}
        onChange={(event) => setText(event.target.value)}
        onBlur={commit}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      <small>{scale.unit}</small>
    </div>
  );
}

interface ParamsPopoverProps {
  project: ProjectClient;
  strip: string;
  insert: string;
  titleId: string;
}

/** The parameters of any effect, as the engine lists them. */
export function ParamsPopover({ project, strip, insert: insertId, titleId }: ParamsPopoverProps) {
  const row = useRow(project.mirror, 'strips', strip);
  const sampleRate = useRow(project.mirror, 'project', PROJECT_ROW)?.metadata.sampleRate ?? 48_000;
  const effects = useEffects(project);
  const [params, setParams] = useState<AutomatableParam[] | null>(null);
  useEffect(() => {
    // Guards against a list that arrives after the popover has moved to another strip or closed.
    let shown = true;
    project.automatableParams(strip).then((list) => shown && setParams(list), reportMusicError);
    return () => {
      shown = false;
    };
  }, [project, strip]);
  const insert = row?.inserts?.find(({ id }) => id === insertId);
  // The insert can vanish while this is open. The return has to stay below the hooks, which must
  // run in the same order on every render.
  if (!insert) return null;
  const { name, playable } = describeInsert(insert, effects);
  // Undefined until the list arrives, so the note about having no parameters appears only for a
  // list that is really empty.
  const ours = params?.filter(({ target }) => target.kind === 'insert' && target.insertId === insertId);
  // Comes from the base row, unlike `insert`, so that a row can compare the stored value with the
  // one being changed.
  const stored = project.mirror.getBaseRow('strips', strip)?.inserts?.find(({ id }) => id === insertId)?.node;
  const valueIn = (node: EffectNode | undefined, param: AutomatableParam, key: string) => {
    const value = node?.[key as keyof EffectNode] as unknown;
    // A node that lacks the field, or holds something other than a number there, shows the
    // parameter's default.
    return typeof value === 'number' ? value : param.default;
  };
  const disabled = !canEditProject();
  return (
    <>
      <h3 id={titleId}>{name}</h3>
      {!playable && <p className="mu-mx-note">{tx('这个引擎放不了这种效果')}</p>}
      {insert.node.type === 'custom' && fileOfEffect(insert.node) && (
        <EffectFileField project={project} strip={strip} insert={insertId} node={insert.node} disabled={disabled} />
      )}
      {ours?.length === 0 && <p className="mu-mx-note">{tx('这个效果没有参数')}</p>}
      {ours?.map((param) => {
        // Repeats the filter's test so that TypeScript lets `param` be read from the target.
        if (param.target.kind !== 'insert') return null;
        const key = param.target.param;
        const scale = scaleOf(param, sampleRate);
        return (
          <ParamRow
            key={key}
            project={project}
            param={param}
            scale={scale}
            stored={valueIn(stored, param, key)}
            own={valueIn(insert.node, param, key)}
            handle={paramHandle(project, strip, insertId, key)}
            disabled={disabled}
          />
        );
      })}
      {insert.node.type === 'dynamics' && (
        <SidechainFields project={project} strip={strip} insert={insertId} sidechain={insert.sidechain ?? null} />
      )}
    </>
  );
}
