import { followDrag } from '../../kit/drag/index.ts';
import { createDragGhost } from '../panels/index.ts';
import { currentArrangement, DRAG_START, useArrangeView, useDeliverView } from '../state/index.ts';

/** Lets a clip be dragged from the lanes onto the sampler's page; gives the function that ends this. */
export function dragClipToSampler(pageOf: () => HTMLElement | null): () => void {
  const lanes = document.querySelector<HTMLElement>('.mu-lanes');
  if (!lanes) return () => {};
  let stop = () => {};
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
    let ghost: ReturnType<typeof createDragGhost> | null = null;
    const end = () => {
      ghost?.remove();
      setOver(false);
    };
    // The lanes follow the same press, to move the clip.
    stop = followDrag(event, {
      element: lanes,
      threshold: DRAG_START,
      move(at) {
        if (!ghost && within(at, lanes)) return;
        ghost ??= createDragGhost('♪');
        ghost.moveTo(at);
        const over = within(at, pageOf());
        // The clip stays where it is in the song.
        if (over) currentArrangement()?.cancelGesture();
        setOver(over);
      },
      done(at) {
        end();
        if (ghost && within(at, pageOf())) useArrangeView.setState({ selClips: new Set([clipId]) });
      },
      cancel: end,
    });
  };
  lanes.addEventListener('pointerdown', onDown, { capture: true });
  return () => {
    stop();
    lanes.removeEventListener('pointerdown', onDown, { capture: true });
  };
}
