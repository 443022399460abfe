/**
 * Hands the moves of a pressed pointer to its gesture alone, until it is let go. React would look through the whole page
 * for who else listens, in every frame.
 */
export function followPointer({ pointerId }: PointerEvent, move: (event: PointerEvent) => void): void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  // Around all that React listens to.
  const { body } = document;
  const isOwn = (event: PointerEvent) => event.pointerId === pointerId;
  body.addEventListener(
    'pointermove',
    (event) => {
      if (!isOwn(event)) return;
      event.stopPropagation();
      move(event);
    },
    options,
  );
  body.addEventListener('mousemove', (event) => event.stopPropagation(), options);
  for (const end of ['pointerup', 'pointercancel', 'lostpointercapture'] as const)
    body.addEventListener(end, (event) => isOwn(event) && listening.abort(), options);
}
