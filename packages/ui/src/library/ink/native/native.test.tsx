/*
 * Plays the native side of the pencil against a real ink layer. The test catches the handlers that
 * the code registers, calls them as a tablet would, and reads the outcome from the stored content
 * and from the mocked calls. It then closes the page while a reading is still under way.
 */
import { act, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import type { InkContent } from '../layer/content.ts';
import { InkLayer } from '../layer/InkLayer.tsx';
import { chooseTool } from '../tools/store.ts';
import { useInkSurface } from './use-ink-surface.ts';

/**
 * Mirrors the state of Page outside React, so the test can read what was stored.
 */
let written: InkContent = { ink: [] };

function Page() {
  const paper = useRef<HTMLDivElement>(null);
  const [content, setContent] = useState(written);
  written = content;
  useInkSurface(paper, 'notebook');
  return (
    <div ref={paper}>
      <InkLayer
        set="s"
        {...content}
        width={800}
        onEdit={(change) => setContent((now) => ({ ...now, ...change(now) }))}
      />
    </div>
  );
}

it('takes the strokes of a native pencil surface, and places no text on a page that was closed', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  vi.stubGlobal('matchMedia', () => new EventTarget());
  // Bound as the pencil's "on", so registering a handler files it under its event name.
  const handlers = new Map<string, (payload: unknown) => void>();
  // Each mock returns a promise, because the callers chain a catch to the result.
  const [setTool, setSurface, removeSurface] = [1, 2, 3].map(() => vi.fn(async () => {}));
  const pencil = { setTool, setSurface, removeSurface, on: handlers.set.bind(handlers) };
  // Resolved by hand further down, which lets the page close before the text arrives.
  const reading = Promise.withResolvers<string>();
  const showToast = vi.fn();
  useAppStore.setState({ platform: { pencil, ai: { ocr: () => reading.promise } } as unknown as Platform, showToast });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<Page />));
  act(() => chooseTool('marker'));
  await vi.waitFor(() =>
    expect(setTool).toHaveBeenLastCalledWith(expect.objectContaining({ tool: 'marker', color: '#fcd000', width: 16 })),
  );

  const target = document.querySelector<HTMLElement>('[data-ink-target]')!.dataset.inkTarget!;
  const send = (event: string, payload: object) => act(() => handlers.get(event)!({ target, ...payload }));
  const stroke = { tool: 'pen', color: '#D92D20', size: 0.004, pts: [0.1234567, 0.2, 1] };
  for (const id of ['a', 'b']) send('stroke', { stroke: { ...stroke, id } });
  send('erase', { ids: ['a'] });
  // Color and point show the normalizing: the hex value became a palette name, and 0.1234567 was
  // rounded to 0.12346.
  expect(written.ink).toEqual([{ ...stroke, id: 'b', color: 'c:red', pts: [0.12346, 0.2, 1] }]);
  // On the way back to the native side the palette name is a hex color again.
  const strokes = { [target]: [expect.objectContaining({ id: 'b', color: '#d92d20' })] };
  // Sending waits for an animation frame, and some changes are only noticed by the one-second
  // timer, hence the longer limit.
  await vi.waitFor(
    () => expect(setSurface).toHaveBeenLastCalledWith(expect.objectContaining({ id: 's1', strokes })),
    5000,
  );

  send('recognize', { image: 'AAAA', ids: ['b'] });
  // Unmounting takes the target off the map, and no other target holds stroke 'b', so the text
  // finds no place.
  act(() => root.unmount());
  reading.resolve('words');
  await vi.waitFor(() => expect(showToast).toHaveBeenLastCalledWith('手写所在的页面已经关掉了，没放文本框'));
  expect(removeSurface).toHaveBeenCalledWith('s1');
});
