/*
 * Shows the long-lived emulator of a terminal key inside a pane. The effect moves the emulator's
 * host element into the box, opens and fits it, and connects it to a shell once the chat's session
 * has loaded. On cleanup the host is only taken out, so the shell and its output outlast the pane.
 */
import '../coding.css';
import { useEffect, useRef } from 'react';
import { mayTakeFocus } from '../../../kit/controls/index.ts';
import { useSession } from '../../chat/index.ts';
import { isNewRequest, type PaneTab, type PaneTabProps, updatePaneTab } from '../../pane-tabs/index.ts';
import { connect, emulatorOf } from './emulators.ts';

/** One that comes back into view with its chat must not take the words that are being typed elsewhere. */
const isAskedFor = ({ request }: PaneTab, box: Element): boolean =>
  isNewRequest(request?.nonce) || box.closest('.side-pane')?.contains(document.activeElement) === true;

export default function TerminalPane({ tab, chatKey }: PaneTabProps) {
  const key = tab.arg ?? chatKey;
  const { id } = tab;
  const isUntitled = tab.title === undefined;
  const project = useSession(chatKey, (session) => session.project);
  const ready = useSession(chatKey, (session) => session.loaded);
  const boxRef = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the tab's title and request change nothing here
  useEffect(() => {
    const box = boxRef.current!;
    const emulator = emulatorOf(key);
    const { term, host } = emulator;
    box.append(host);
    // A host that comes back to a pane has its element already and must not be opened a second
    // time.
    if (!term.element) term.open(host);
    // A hidden box measures zero and gives no usable size. The parent test stops late calls, such
    // as the one after the fonts load, once the host has left this box.
    const fit = () => host.parentNode === box && box.clientWidth > 0 && box.clientHeight > 0 && emulator.fit.fit();
    fit();
    // An id means that a shell is attached already. `ready` is a dependency, so the effect runs
    // again when the session has loaded.
    if (!emulator.id && ready)
      void connect(emulator, project).then(() => {
        const { cwd } = emulator;
        // An empty title still counts as one: it keeps `terminalLabel` from falling back on the
        // project, which is not where this shell started.
        if (cwd && isUntitled) updatePaneTab(chatKey, id, { title: cwd === project ? cwd : '' });
      });

    let frame = 0;
    const sizes = new ResizeObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(fit);
    });
    sizes.observe(box);
    void document.fonts.ready.then(fit);
    if (isAskedFor(tab, box) && mayTakeFocus()) term.focus();
    return () => {
      sizes.disconnect();
      cancelAnimationFrame(frame);
      host.remove();
    };
  }, [key, project, ready]);

  return <div ref={boxRef} className="vt-box" onPointerUp={() => emulatorOf(key).term.focus()} />;
}
