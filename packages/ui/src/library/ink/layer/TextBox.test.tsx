/*
 * Checks that typing in a text box survives changes to the stored text, by mounting a real
 * `InkLayer` and driving its field with DOM events. The variable `content` plays the store:
 * `onEdit` writes to it, and `show` must be called to bring it back to the layer.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { type InkContent, newText, PAGE_BASE } from './content.ts';
import { InkLayer } from './InkLayer.tsx';

// Both cases start from a saved "The red fox runs" and a field with "The big red fox runs". A
// stored "far" at the end is merged in, while a stored "The fox runs" gives way to the field.
it.each([
  ['what others type in a text box while it is written in', 'The red fox runs far', 'The big red fox runs far'],
  ['all that the field shows after an undo', 'The fox runs', 'The big red fox runs'],
])('keeps %s', (_, stored, result) => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const box = newText(0, 0, 0.5, PAGE_BASE, 'The fox runs');
  let content: InkContent = { ink: [], texts: [box] };
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const show = () =>
    act(() =>
      root.render(
        <InkLayer
          set="s"
          {...content}
          width={PAGE_BASE}
          onEdit={(change) => {
            content = { ...content, ...change(content) };
          }}
        />,
      ),
    );
  show();
  const shown = document.querySelector('.ink-text')!;
  for (const type of ['pointerdown', 'pointerup'])
    act(() => void shown.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true })));
  const field = document.querySelector('textarea')!;
  const type = (text: string) => {
    field.value = text;
    act(() => void field.dispatchEvent(new Event('input', { bubbles: true })));
  };
  type('The red fox');
  // Another window has the focus for a while.
  act(() => void field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  // Losing the focus this way saves the text, yet the same field goes on taking input below.
  expect(content.texts).toEqual([{ ...box, text: 'The red fox' }]);
  show();
  type('The red fox runs');
  // Leaving the page must save without a blur.
  act(() => void window.dispatchEvent(new Event('pagehide')));
  expect(content.texts).toEqual([{ ...box, text: 'The red fox runs' }]);
  // Stands for a change from elsewhere while the field is still open.
  content = { ink: [], texts: [{ ...box, text: stored }] };
  show();
  // No input event follows, so the blur has to read the field's own value.
  field.value = 'The big red fox runs';
  act(() => field.blur());
  expect(content.texts).toEqual([{ ...box, text: result }]);
  act(() => root.unmount());
});
