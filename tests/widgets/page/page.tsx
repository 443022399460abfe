/*
 * Mounts one widget at a time into the page's main element and puts a handle on window, so that a
 * test can render specs in a real browser and read back what came of them. Both ways of giving
 * arguments build a record and end in the same draw, whose callbacks append reported states and
 * prompts to arrays that are not emptied between draws.
 */
import '@lumivane/ui/kit/appearance';
import { partialWidgetRecord, type WidgetRecord, widgetRecordOf } from '@lumivane/ai/widgets';
import { setLang } from '@lumivane/core/i18n';
import { Widget } from '@lumivane/ui/agents/widgets';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';

setLang('en');
const main = document.querySelector('main')!;
main.style.cssText = 'max-width: 720px; height: 100vh; overflow: auto; padding: 0 12px; background: var(--bg)';
const root = createRoot(main);

const widgets = {
  states: [] as unknown[],
  prompts: [] as string[],
  /** Draws a record as it stands, checked or not. */
  draw(record: WidgetRecord) {
    // flushSync makes React commit before draw returns, so a caller can look at the DOM straight
    // away.
    flushSync(() =>
      root.render(
        <Widget
          key={record.id}
          live
          record={record}
          onReport={({ state }) => state && widgets.states.push(state)}
          onPrompt={(text) => widgets.prompts.push(text)}
        />,
      ),
    );
  },
  show(args: object, state?: unknown) {
    // The id is new on each call, whereas stream passes the same one. draw keys the component by
    // record.id, and React remounts on a new key but updates in place on an old one.
    const record = widgetRecordOf(String(Math.random()), { title: 'Test', fallback: 'In words', ...args });
    if (record.err) throw new Error(record.err);
    widgets.draw({ ...record, state });
  },
  stream(args: unknown) {
    const record = partialWidgetRecord('streamed', args);
    if (record) widgets.draw(record);
  },
};

declare global {
  interface Window {
    widgets: typeof widgets;
  }
}
window.widgets = widgets;
