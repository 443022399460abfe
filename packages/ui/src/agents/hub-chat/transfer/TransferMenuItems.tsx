/*
 * Adds an entry to a conversation's menu for each target it can move to. Until the targets have
 * come, or if none is usable, it draws nothing, not even a separator or the reason. A click closes
 * the menu once the attempt is over, whether or not the conversation moved.
 */
import { ArrowRightLeft } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { fitPopover } from '../../../kit/controls/index.ts';
import type { ChatMenuPartProps } from '../../chat-places/index.ts';
import { Spinner } from '../../thread/index.ts';
import { targetLabel, useTransferTargets } from './targets.ts';
import './transfer.css';

export default function TransferMenuItems({ sessionKey, onClose }: ChatMenuPartProps) {
  const { targets = [], busy, go } = useTransferTargets(sessionKey);
  const usable = targets.filter(({ ok }) => ok);
  const line = useRef<HTMLHRElement>(null);
  // The menu was placed before these had come.
  useLayoutEffect(() => {
    // Runs before the browser paints, so the menu isn't seen at its old place. The `hr` is there
    // whenever an entry is, and has to sit inside a `.menu`.
    if (usable.length > 0) fitPopover(line.current!.closest<HTMLElement>('.menu')!);
  }, [usable.length]);
  if (usable.length === 0) return null;
  return (
    <>
      <hr ref={line} className="menu-sep transfer-entries" />
      {usable.map((target) => (
        <button
          key={target.shell}
          type="button"
          role="menuitem"
          className="menu-item"
          aria-busy={busy === target.shell}
          onClick={() => busy || void go(target.shell).then(onClose)}
        >
          <span className="menu-icon">
            {busy === target.shell ? <Spinner /> : <ArrowRightLeft size={15} aria-hidden />}
          </span>
          <span className="menu-label">{targetLabel(target)}</span>
        </button>
      ))}
    </>
  );
}
