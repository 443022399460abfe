/*
 * Renders a controlled text area that grows with its text. Where the browser supports
 * `field-sizing`, the script leaves the height alone; elsewhere it is measured after each change
 * of the value or the width. Callers get plain text from `onChange` and the element itself through
 * `ref`.
 */
import { type Ref, type TextareaHTMLAttributes, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { isComposing } from '../../kit/controls/index.ts';

interface GrowingTextBoxProps extends Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, 'onChange' | 'value'> {
  value: string;
  onChange: (text: string) => void;
  /** Holds one line, which may wrap. */
  single?: boolean;
  ref?: Ref<HTMLTextAreaElement>;
}

function fit(box: HTMLTextAreaElement): void {
  const { scrollTop } = box;
  // Without this reset `scrollHeight` would never fall below the present height, and the box could
  // not shrink.
  box.style.height = 'auto';
  // `scrollHeight` leaves out the borders, which the difference adds: 60 + 42 - 40 gives 62px.
  box.style.height = `${box.scrollHeight + box.offsetHeight - box.clientHeight}px`;
  box.scrollTop = scrollTop;
}

/** Where the browser sizes the box itself, no layout has to be forced at every key. */
const sizesItself = () => typeof CSS !== 'undefined' && CSS.supports?.('field-sizing', 'content');

/** A text area as high as its text. */
export function GrowingTextBox({ value, onChange, single, className, onKeyDown, ref, ...area }: GrowingTextBoxProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => box.current!);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the height follows the text
  useLayoutEffect(() => {
    if (!sizesItself()) fit(box.current!);
  }, [value]);
  // A new width wraps the text differently though the value stays the same.
  useLayoutEffect(() => {
    if (sizesItself() || typeof ResizeObserver === 'undefined') return;
    const element = box.current!;
    let width = element.clientWidth;
    const observer = new ResizeObserver(() => {
      // `fit` changes the height, which calls the observer again; comparing widths ends that
      // circle.
      if (element.clientWidth === width) return;
      width = element.clientWidth;
      fit(element);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <textarea
      {...area}
      ref={box}
      rows={1}
      spellCheck={false}
      className={className ? `growing-text ${className}` : 'growing-text'}
      value={value}
      onChange={({ currentTarget }) =>
        onChange(single ? currentTarget.value.replace(/[\r\n]/g, '') : currentTarget.value)
      }
      onKeyDown={(event) => {
        // An Enter that only confirms composed input is left to the input method.
        if (single && event.key === 'Enter' && !isComposing(event)) event.preventDefault();
        onKeyDown?.(event);
      }}
    />
  );
}
