/*
 * Runs a widget specification: checks it, keeps the values that the user changes, and draws the
 * layout from them. Values flow down through a context that is rebuilt for each evaluation pass,
 * and controls send changes back through the actions in it. A change shows at once and is then
 * reported for saving, after a pause if it comes from a drag. Changes to the stored record flow in
 * the other way, except while a drag still waits to be saved.
 */
import { checkWidgetSpec, WidgetBudget, WidgetLimitError, type WidgetSpec, widgetEnvOf } from '@lumivane/ai/widgets';
import { tx } from '@lumivane/core/i18n';
import { Component, memo, type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { WidgetFailure } from '../notices.tsx';
import type { WidgetProps } from '../props.ts';
import { WidgetContext, type WidgetScope } from '../scope/context.ts';
import './nodes.css';
import { initialValues, positionIn, stepperPlans, targetIndex, type Values, withSaved } from '../scope/values.ts';
import { WidgetNode } from './WidgetNode.tsx';

/** A dragged slider is saved when it has rested this long. */
const REST_MS = 300;

interface BoundaryProps {
  resetKey: unknown;
  fallback: string;
  onReset: () => void;
  children: ReactNode;
}

class WidgetErrorBoundary extends Component<BoundaryProps, { failure?: 'limit' | 'other' }> {
  override state: { failure?: 'limit' | 'other' } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: error instanceof WidgetLimitError ? 'limit' : 'other' };
  }

  /**
   * Running over the budget is an expected outcome with its own message, so it stays out of the
   * console.
   */
  override componentDidCatch(error: unknown): void {
    if (!(error instanceof WidgetLimitError)) console.error('[widget]', error);
  }

  /**
   * A new specification gets another try, which lets a streaming one recover from a state that
   * failed. Without the comparison, children that keep failing would be rendered again without
   * end.
   */
  override componentDidUpdate({ resetKey }: BoundaryProps, before: { failure?: string }): void {
    if (before.failure && resetKey !== this.props.resetKey) this.setState({ failure: undefined });
  }

  override render(): ReactNode {
    const { fallback, onReset, children } = this.props;
    if (!this.state.failure) return children;
    const reset = () => {
      this.setState({ failure: undefined });
      onReset();
    };
    return (
      <WidgetFailure reason={this.state.failure === 'limit' ? tx('数据过多') : tx('组件无法显示')} fallback={fallback}>
        <button type="button" className="btn s" onClick={reset}>
          {tx('重置')}
        </button>
      </WidgetFailure>
    );
  }
}

/** One evaluation pass. */
const Pass = memo(function Pass({ spec, ...given }: { spec: WidgetSpec } & Omit<WidgetScope, 'vars' | 'budget'>) {
  // Shared by everything that is evaluated in this pass, and new for the next, so passes do not
  // use up each other's allowance. The memo skips a pass when no prop has changed, which relies on
  // the actions keeping their identity.
  const budget = new WidgetBudget();
  return (
    <WidgetContext value={{ ...given, budget, vars: widgetEnvOf(spec, given.vals, budget) }}>
      <div className="gw-body">
        <WidgetNode node={spec.layout} path="layout" />
      </div>
    </WidgetContext>
  );
});

function WidgetRoot({ spec, ...props }: { spec: WidgetSpec } & WidgetProps) {
  const { state: stored, fallback } = props.record;
  // Only what the user changed: a specification that still streams gains variables.
  const [changed, setChanged] = useState({ state: stored as unknown, continuous: false });
  // Each stepper applies its current position to the values left by the steppers before it, so
  // `starting` is what the widget shows before the user has changed anything.
  const { init, plans, starting } = useMemo(() => {
    const init = initialValues(spec);
    const plans = stepperPlans(spec);
    const starting = plans.reduce(
      (values, { apply, key, count }) => apply(init, values, positionIn(values, key, count)),
      init,
    );
    return { init, plans, starting };
  }, [spec]);
  const vals = useMemo(() => withSaved(starting, changed.state), [starting, changed.state]);

  // Lets the actions below read the newest values and props without being created anew on each
  // render.
  const latest = useRef({ vals, props });
  useLayoutEffect(() => {
    latest.current = { vals, props };
  });
  const unsaved = useRef<{ timer: ReturnType<typeof setTimeout>; save: () => void }>(undefined);
  // Leaving the widget during the rest period saves the drag at once instead of losing it.
  useEffect(() => () => unsaved.current?.save(), []);

  // The record changes from outside when a board's step is undone, or through a second view of it.
  const storedText = JSON.stringify(stored ?? null);
  useEffect(() => {
    // While a drag waits to be saved, the record is behind the screen, and taking it over would
    // throw the slider back.
    if (unsaved.current) return;
    setChanged((now) =>
      JSON.stringify(now.state ?? null) === storedText ? now : { state: JSON.parse(storedText), continuous: false },
    );
  }, [storedText]);

  const { reset, ...actions } = useMemo(() => {
    function change(values: Values, continuous = false, saved = true): void {
      const state = Object.fromEntries(values);
      // Set here and not only after the render, because a button can set variables and then step
      // within one click, and the step must build on those variables.
      latest.current.vals = values;
      setChanged({ state, continuous });
      if (!saved) return;
      const save = () => {
        clearTimeout(unsaved.current?.timer);
        unsaved.current = undefined;
        latest.current.props.onReport({ state });
      };
      clearTimeout(unsaved.current?.timer);
      if (continuous) unsaved.current = { timer: setTimeout(save, REST_MS), save };
      else save();
    }
    const set: WidgetScope['set'] = (changes, continuous) => {
      // The changes go on top again after a step has been applied, so the value that the user
      // chose wins over the one that the step would set.
      let values: Values = new Map([...latest.current.vals, ...changes]);
      // A control that is bound to a stepper's variable enters that step.
      for (const { key, count, apply } of plans) {
        if (changes.has(key)) values = new Map([...apply(init, values, positionIn(values, key, count)), ...changes]);
      }
      change(values, continuous);
    };
    const step: WidgetScope['step'] = (target, path, saved) => {
      // Picks the last plan whose path contains the given one, or the first plan for a button
      // outside the steppers. The added dots keep a path ending in "scenes.a" from matching one in
      // "scenes.ab".
      const plan = plans.findLast((one) => `${path}.`.startsWith(`${one.path}.`)) ?? plans[0];
      const { vals } = latest.current;
      if (plan) change(plan.apply(init, vals, targetIndex(plan, vals, target)), false, saved);
    };
    return { set, step, reset: () => change(starting), prompt: (text: string) => latest.current.props.onPrompt(text) };
  }, [init, plans, starting]);

  return (
    <WidgetErrorBoundary resetKey={spec} fallback={fallback} onReset={reset}>
      <Pass {...{ spec, vals, init }} continuous={changed.continuous} {...actions} />
    </WidgetErrorBoundary>
  );
}

/**
 * Checks before anything is evaluated, so `WidgetRoot` can rely on a specification that is present
 * and well formed.
 */
export default function SpecWidget(props: WidgetProps) {
  const { spec, fallback } = props.record;
  // A record may come from any chat file or board.
  const valid = useMemo(() => checkWidgetSpec(spec).ok, [spec]);
  return valid ? (
    <WidgetRoot spec={spec!} {...props} />
  ) : (
    <WidgetFailure reason={tx('组件无法显示')} fallback={fallback} />
  );
}
