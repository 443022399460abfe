import { create } from 'zustand';
import { type MenuAction, PopupMenu } from '../../kit/controls/index.ts';

/** What can be done with a picture, wherever the page shows one. */
export interface ImageAction {
  id: string;
  label: string;
  icon?: MenuAction['icon'];
  when?: (image: HTMLImageElement) => boolean;
  /** Tells whether it worked; it shows its own message when not. */
  run: (image: HTMLImageElement, event: Event) => Promise<boolean>;
}

interface Opened {
  image: HTMLImageElement;
  event: MouseEvent;
}

const useImageMenu = create<{ opened: Opened | null }>()(() => ({ opened: null }));
let actions: ImageAction[] = [];

/** Offers the actions in the context menu of pictures; called once, while the page starts. */
export function registerImageActions(given: ImageAction[]): void {
  const first = actions.length === 0;
  actions = given;
  if (!first) return;
  document.addEventListener('contextmenu', (event) => {
    const image = event.target;
    if (event.defaultPrevented || !(image instanceof HTMLImageElement)) return;
    if (!actions.some(({ when }) => when?.(image) ?? true)) return;
    event.preventDefault();
    useImageMenu.setState({ opened: { image, event } });
  });
}

export function ImageMenu() {
  const opened = useImageMenu((menu) => menu.opened);
  if (!opened) return null;
  const { image, event } = opened;
  return (
    <PopupMenu
      x={event.clientX}
      y={event.clientY}
      items={actions
        .filter(({ when }) => when?.(image) ?? true)
        .map(({ id, label, icon, run }) => ({ id, label, icon, run: () => void run(image, event) }))}
      onClose={() => useImageMenu.setState({ opened: null })}
    />
  );
}
