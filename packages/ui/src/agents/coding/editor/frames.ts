// A frame that leaves the document loses its page, so the editor's frames wait out of sight while no pane shows them.

const MOST_PARKED = 3;

/** By the id of their tab. */
const frames = new Map<string, HTMLIFrameElement>();
let parking: HTMLElement | undefined;

/** Unlike `append`, it keeps the frame's page. */
const move = (frame: Element, to: Element) =>
  (to as Element & { moveBefore(node: Node, child: null): void }).moveBefore(frame, null);

export function dropFrame(tab: string): void {
  frames.get(tab)?.remove();
  frames.delete(tab);
}

function park(frame: HTMLIFrameElement): void {
  if (!frame.isConnected) return;
  parking ??= document.body.appendChild(
    Object.assign(document.createElement('div'), { className: 'coding-parked', inert: true }),
  );
  move(frame, parking);
  const oldest = parking.childElementCount > MOST_PARKED && parking.firstElementChild;
  for (const [tab, each] of frames) if (each === oldest) dropFrame(tab);
}

/** Shows the address in the box, in the tab's former frame if that has it. Call the result before the box goes. */
export function showFrame(box: HTMLElement, tab: string, address: string): () => void {
  let frame = frames.get(tab);
  if (frame?.isConnected && frame.getAttribute('src') === address) move(frame, box);
  else {
    dropFrame(tab);
    frame = document.createElement('iframe');
    frame.sandbox = 'allow-scripts allow-same-origin allow-forms allow-downloads allow-modals allow-pointer-lock';
    box.append(Object.assign(frame, { title: 'VS Code', allow: 'clipboard-read; clipboard-write', src: address }));
    frames.set(tab, frame);
  }
  return () => park(frame);
}
