/*
 * The controls that let a user change a widget's variables, and the button that acts on them. A
 * bound control keeps no copy of its value: it reads the variable from the widget, stores a change
 * there and shows the result on the next render. The number box is the exception, as it holds the
 * text while someone types. What is stored may be missing or of another type, so each control
 * converts it before showing it.
 */
import {
  formatWidgetValue,
  type NodeOf,
  numberOf,
  truthOf,
  WidgetBudget,
  type WidgetValue,
} from '@lumivane/ai/widgets';
import { useState } from 'react';
import { RangeSlider } from '../../../kit/controls/index.ts';
import { useSingleClick, useWidget } from '../scope/context.ts';
import { clamp, fieldText, fieldValue, finiteNumber } from '../scope/fields.ts';
import { assignments } from '../scope/values.ts';

/**
 * A variable without a value reads as NaN, which the slider shows as its minimum and the number
 * box as empty.
 */
function useControl({ bind, label }: { bind: string; label?: unknown }) {
  const widget = useWidget();
  return {
    widget,
    value: widget.vals.get(bind) ?? Number.NaN,
    label: fieldText(widget, label),
    store: (value: WidgetValue, continuous?: boolean) => widget.set(new Map([[bind, value]]), continuous),
  };
}

export function Slider({ node }: { node: NodeOf<'slider'> }) {
  const { widget, value, label, store } = useControl(node);
  const min = finiteNumber(widget, node.min, 0);
  const max = finiteNumber(widget, node.max, 100);
  // Defaults to a hundredth of the range, so 0 to 50 moves by 0.5. If both ends are equal or
  // reversed, this is not positive and the slider below falls back to 1.
  const step = finiteNumber(widget, node.step, (max - min) / 100);
  // The minimum is just displayed in place of an unusable value; nothing is stored until the user
  // drags.
  const number = Number.isFinite(numberOf(value)) ? numberOf(value) : min;
  return (
    <div className="gw-slider">
      <span className="gw-label">{label || node.bind}</span>
      <output>{`${formatWidgetValue(number, node.format)} ${fieldText(widget, node.unit)}`.trim()}</output>
      <RangeSlider
        {...{ min, max }}
        value={number}
        step={step > 0 ? step : 1}
        aria-label={label || node.bind}
        onChange={(dragged) => store(dragged, true)}
      />
    </div>
  );
}

interface NumberBoxProps {
  label: string;
  unit: string;
  value: number;
  min: number;
  max: number;
  step: number;
  onChange: (value: number) => void;
}

function NumberBox({ label, unit, value, min, max, step, onChange }: NumberBoxProps) {
  // The text being typed, or undefined when the stored value should show. Without it, an
  // unfinished entry would be overwritten by the stored number at the next render.
  const [typed, setTyped] = useState<string>();
  // The trim check is needed because Number turns an empty text into 0, and clearing the box would
  // then store a zero.
  const numberIn = (text = '') => (text.trim() && Number.isFinite(Number(text)) ? Number(text) : undefined);
  const type = (text: string) => {
    setTyped(text);
    const number = numberIn(text);
    // Out-of-range numbers wait, as they may be unfinished: with a minimum of 10, typing 15 passes
    // through 1, which must not be stored or clamped under the user's hands.
    if (number !== undefined && number >= min && number <= max) onChange(number);
  };
  // On Enter or blur the number is final and gets clamped, so 150 with a maximum of 100 is stored
  // as 100. Text that is no number is dropped and the stored value returns. A blur after Enter
  // finds nothing typed and stores nothing more.
  const finish = () => {
    const number = numberIn(typed);
    if (number !== undefined) onChange(clamp(number, min, max));
    setTyped(undefined);
  };
  return (
    <label className="gw-number">
      <span className="gw-label">{label}</span>
      <input
        className="text-input"
        type="number"
        inputMode="decimal"
        min={Number.isFinite(min) ? min : undefined}
        max={Number.isFinite(max) ? max : undefined}
        step={step > 0 ? step : 'any'}
        value={typed ?? (Number.isFinite(value) ? value : '')}
        onChange={({ currentTarget }) => type(currentTarget.value)}
        onBlur={finish}
        onKeyDown={({ key }) => key === 'Enter' && finish()}
      />
      <span className="gw-label">{unit}</span>
    </label>
  );
}

/**
 * Missing bounds become infinite, which the box leaves off the input, and a missing step of 0
 * becomes "any".
 */
export function NumberField({ node }: { node: NodeOf<'number'> }) {
  const { widget, value, label, store } = useControl(node);
  return (
    <NumberBox
      label={label || node.bind}
      unit={fieldText(widget, node.unit)}
      value={numberOf(value)}
      min={finiteNumber(widget, node.min, Number.NEGATIVE_INFINITY)}
      max={finiteNumber(widget, node.max, Number.POSITIVE_INFINITY)}
      step={finiteNumber(widget, node.step, 0)}
      onChange={store}
    />
  );
}

export function Choice({ node }: { node: NodeOf<'choice'> }) {
  const { widget, value, label, store } = useControl(node);
  const { multi, style = 'chips', options } = node;
  // Compared as text, so that a stored 2 matches an option whose value is "2". With `multi`,
  // anything but a list counts as nothing picked.
  const picked = multi ? (Array.isArray(value) ? value : []) : [String(value)];
  const choose = (option: string) => {
    // A newly picked option goes to the end, so the list keeps the order of picking and not that
    // of the options.
    if (multi) store(picked.includes(option) ? picked.filter((other) => other !== option) : [...picked, option]);
    else store(typeof widget.init.get(node.bind) === 'number' ? Number(option) : option);
  };
  return (
    <div>
      {label && <div className="gw-label">{label}</div>}
      <div
        className="gw-options"
        data-style={style}
        {...{ role: multi ? 'group' : 'radiogroup', 'aria-label': label || undefined }}
      >
        {options.map((option, index) => (
          <button
            key={index}
            type="button"
            {...{ role: multi ? 'checkbox' : 'radio', 'aria-checked': picked.includes(String(option.value)) }}
            onClick={() => choose(String(option.value))}
          >
            {fieldText(widget, option.label)}
            {style !== 'chips' && option.hint !== undefined && <small>{fieldText(widget, option.hint)}</small>}
          </button>
        ))}
      </div>
    </div>
  );
}

export function Toggle({ node }: { node: NodeOf<'toggle'> }) {
  const { value, label, store } = useControl(node);
  const on = truthOf(value);
  return (
    <label className="gw-toggle">
      <input
        type="checkbox"
        role="switch"
        className="switch"
        checked={on}
        aria-checked={on}
        onChange={() => store(!on)}
      />
      {label || node.bind}
    </label>
  );
}

export function Button({ node, path }: { node: NodeOf<'button'>; path: string }) {
  const widget = useWidget();
  const once = useSingleClick();
  const { set, step } = node.action;
  const label = fieldText(widget, node.label);
  const prompt = fieldText(widget, node.action.prompt).trim();
  // The order counts: the step builds on the variables that were just set. The assignments run
  // outside a render pass and so get a budget of their own. The step is compared with undefined
  // because 0 is a step too.
  const act = () => {
    if (set) widget.set(assignments(set, widget.vars, new WidgetBudget()));
    if (step !== undefined) widget.step(step, path);
    if (prompt) widget.prompt(prompt);
  };
  // The tooltip shows the prompt when it differs from the label, so the user can see beforehand
  // what a click will send.
  return (
    <button
      type="button"
      className={node.primary ? 'gw-button btn p' : 'gw-button btn s'}
      disabled={node.disabled !== undefined && truthOf(fieldValue(widget, node.disabled))}
      title={prompt && prompt !== label ? prompt : undefined}
      onClick={() => once(act)}
    >
      {label}
    </button>
  );
}
