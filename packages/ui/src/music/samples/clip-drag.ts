import { currentArrangement, DRAG_START, useArrangeView, useDeliverView } from '../state/index.ts';

/** Lets a clip be dragged from the lanes onto the sampler's page; gives the function that ends this. */
export function dragClipToSampler(pageOf: () => HTMLElement | null): () => void {
  const lanes = document.querySelector<HTMLElement>('.mu-lanes');
  if (!lanes) return () => {};
  let end = () => {};
  const within = ({ clientX, clientY }: PointerEvent, element: HTMLElement | null) => {
    const box = element?.getBoundingClientRect();
    return !!box && clientX >= box.left && clientX <= box.right && clientY >= box.top && clientY <= box.bottom;
  };
  const setOver = (samplerDrop: boolean) => {
    if (useDeliverView.getState().samplerDrop !== samplerDrop) useDeliverView.setState({ samplerDrop });
  };
  const onDown = (event: PointerEvent) => {
    const clipId = event.button === 0 ? currentArrangement()?.clipAt(event.clientX, event.clientY) : null;
    if (!clipId) return;
    end();
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    let ghost: HTMLElement | null = null;
    end = () => {
      listening.abort();
      ghost?.remove();
      ghost = null;
      setOver(false);
    };
    const onMove = (move: PointerEvent) => {
      if (move.pointerId !== event.pointerId) return;
      const way = Math.hypot(move.clientX - event.clientX, move.clientY - event.clientY);
      if (!ghost && (way < DRAG_START || within(move, lanes))) return;
      if (!ghost) {
        ghost = document.createElement('div');
        ghost.className = 'mu-lane-ghost';
        ghost.textContent = '♪';
        document.body.append(ghost);
      }
      ghost.style.translate = `${move.clientX + 10}px ${move.clientY + 8}px`;
      const over = within(move, pageOf());
      // The clip stays where it is in the song.
      if (over) currentArrangement()?.cancelGesture();
      setOver(over);
    };
    const onUp = (up: PointerEvent) => {
      if (up.pointerId !== event.pointerId) return;
      const dropped = ghost !== null && within(up, pageOf());
      end();
      if (dropped) useArrangeView.setState({ selClips: new Set([clipId]) });
    };
    window.addEventListener('pointermove', onMove, options);
    window.addEventListener('pointerup', onUp, options);
    window.addEventListener('pointercancel', () => end(), options);
  };
  lanes.addEventListener('pointerdown', onDown, { capture: true });
  return () => {
    end();
    lanes.removeEventListener('pointerdown', onDown, { capture: true });
  };
}
