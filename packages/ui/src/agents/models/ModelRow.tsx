/*
 * Lets the user pick a model for one purpose, set its effort and try it out. The choice itself
 * belongs to the parent: it comes in as `value` and leaves through `onChange` and `onEffort`. In
 * the select a model is a string of provider and model joined by a slash, which `refOf` takes
 * apart again. The only state kept here is the outcome of the last test, guarded by a counter so
 * that an outdated one isn't shown.
 */
import './models.css';

import type { ModelRef, ThinkingLevel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useRef, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { Picker, Row } from '../../kit/controls/index.ts';
import { effortLabel, isModel, type ModelOption, modelGroups } from './choices.ts';
import { notePickedModel } from './store.ts';

export interface ModelRowProps {
  label: string;
  note?: string;
  /** None stands for the automatic choice. */
  value?: ModelRef;
  /** The model in effect when there is no value. */
  effective?: ModelRef | null;
  options: readonly ModelOption[];
  emptyLabel?: string;
  effort?: ThinkingLevel;
  onChange: (model: ModelRef | undefined) => void;
  /** Without it no effort is offered. */
  onEffort?: (level: ThinkingLevel | undefined) => void;
  onTest: (model: ModelRef) => Promise<string>;
}

/**
 * Splits at the first slash only, so `hub/org/name` gives provider `hub` and model `org/name`. A
 * provider must therefore have no slash, while a model may.
 */
function refOf(value: string): ModelRef | undefined {
  const slash = value.indexOf('/');
  return value ? { provider: value.slice(0, slash), model: value.slice(slash + 1) } : undefined;
}

/** Chooses the model of a role and how hard it thinks, and tries it. */
export function ModelRow(props: ModelRowProps) {
  const { label, note, value, options, emptyLabel = tx('自动'), effort, onChange, onEffort, onTest } = props;
  const [result, setResult] = useState<{ text: string; tone?: 'good' | 'bad' }>();
  // Numbers the tests and choices. A ref, because a test that is still waiting must see the newest
  // number, and changing it needs no render.
  const tests = useRef(0);
  const inEffect = value ?? props.effective;
  // Levels are those of the model in effect, so an automatic choice can have its effort set too. A
  // model that isn't among the options has none.
  const levels = options.find(isModel(inEffect))?.levels ?? [];
  const shown = value ? `${value.provider}/${value.model}` : '';

  // Raising the counter makes a running test outdated: one started as 1 finds 2 when it ends, and
  // its outcome is dropped instead of appearing beside another model.
  function choose(choice: string): void {
    tests.current += 1;
    setResult(undefined);
    notePickedModel(refOf(choice));
    onChange(refOf(choice));
  }

  async function test(model: ModelRef): Promise<void> {
    const mine = ++tests.current;
    setResult({ text: tx('测试中…') });
    // Both outcomes become a plain value, so a failed test ends as text in the row and not as a
    // rejection.
    const outcome = await onTest(model).then(
      (answer) => ({ text: `✓ ${answer}`, tone: 'good' as const }),
      (error) => ({ text: `✗ ${cleanErrorText(error)}`, tone: 'bad' as const }),
    );
    if (mine === tests.current) setResult(outcome);
  }

  // A chosen model missing from the options gets an entry of its own, marked as unavailable, so
  // the select still shows what is stored. Effort is offered only with at least two levels to pick
  // from. A stored effort that the model doesn't know shows as the default but isn't changed by
  // that.
  return (
    <div className="model-row">
      <Row label={label} note={note}>
        <span className="model-controls">
          <select
            className="select model-choice"
            title={label}
            aria-label={label}
            value={shown}
            onChange={(event) => choose(event.currentTarget.value)}
          >
            <option value="">{emptyLabel}</option>
            {value && !options.some(isModel(value)) && (
              <option value={shown}>{tx('{name}（现在用不了）', { name: value.model })}</option>
            )}
            {modelGroups(options).map(([heading, members]) => (
              <optgroup key={heading} label={heading}>
                {members.map(({ provider, id, name }) => (
                  <option key={`${provider}/${id}`} value={`${provider}/${id}`}>
                    {name}
                  </option>
                ))}
              </optgroup>
            ))}
          </select>
          {onEffort && levels.length >= 2 && (
            <Picker<ThinkingLevel | ''>
              title={tx('推理强度：越高越慢、越贵，也越仔细')}
              value={effort && levels.includes(effort) ? effort : ''}
              options={[
                { value: '', label: tx('默认') },
                ...levels.map((level) => ({ value: level, label: effortLabel(level) })),
              ]}
              onChange={(level) => onEffort(level || undefined)}
            />
          )}
          <button type="button" className="btn s" disabled={!inEffect} onClick={() => inEffect && void test(inEffect)}>
            {tx('测试')}
          </button>
        </span>
      </Row>
      {result && (
        <p className={`model-result ${result.tone ?? ''}`} role="status">
          {result.text}
        </p>
      )}
    </div>
  );
}
