/** Long enough to read one widget and ask for the next. */
const KEPT_MS = 120_000;

let spare: { frame: HTMLIFrameElement; greeted: boolean; release: () => void } | undefined;

/** One that is still to be put into the document. */
function newFrame(): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', 'allow-scripts');
  frame.allow = "focus-without-user-activation 'none'";
  frame.referrerPolicy = 'no-referrer';
  frame.src = new URL('widget-host.html', location.href).href;
  return frame;
}

export function dropSpareFrame(): void {
  spare?.release();
  spare?.frame.parentElement?.remove();
  spare = undefined;
}

/** Has a frame ready for the next page: to start its process takes longer than all the rest. */
export function keepSpareFrame(): void {
  // Phones are short of memory.
  if (spare || !('moveBefore' in Element.prototype) || matchMedia('(pointer: coarse)').matches) return;
  const frame = newFrame();
  const listen = ({ source }: MessageEvent) => {
    if (spare?.frame === frame && source === frame.contentWindow) spare.greeted = true;
  };
  const timer = setTimeout(dropSpareFrame, KEPT_MS);
  window.addEventListener('message', listen);
  spare = {
    frame,
    greeted: false,
    release() {
      clearTimeout(timer);
      window.removeEventListener('message', listen);
    },
  };
  const place = Object.assign(document.createElement('div'), { className: 'gw-spare', inert: true });
  place.append(frame);
  document.body.append(place);
}

/** A frame for a page, and whether it has said hello already. */
export function takeFrame(): { frame: HTMLIFrameElement; greeted: boolean } {
  const taken = spare;
  spare = undefined;
  taken?.release();
  return taken ?? { frame: newFrame(), greeted: false };
}

/** Puts it into its place. A spare one keeps its page, which `append` would load anew. */
export function placeFrame(frame: HTMLIFrameElement, host: HTMLElement): void {
  const former = frame.parentElement;
  if (former) (host as HTMLElement & { moveBefore(node: Node, child: null): void }).moveBefore(frame, null);
  else host.append(frame);
  former?.remove();
}
