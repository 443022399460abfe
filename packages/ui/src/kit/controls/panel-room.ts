export interface SidePanels<Panel extends string> {
  /** Of two that are open from the start, the later one gives way first. */
  panels: readonly Panel[];
  /** What all of them may take together, in pixels. */
  room: () => number;
  /** In pixels; 0 for one that has nothing to show. */
  width: (panel: Panel) => number;
  isOpen: (panel: Panel) => boolean;
  setOpen: (changed: Partial<Record<Panel, boolean>>) => void;
}

/**
 * Keeps room for what lies between side panels. Where there is too little, the one that was asked for last stays, and
 * others close until there is room again. To be called whenever a panel or the room has changed.
 */
export function keepRoom<Panel extends string>({ panels, room, width, isOpen, setOpen }: SidePanels<Panel>) {
  let latestFirst = [...panels];
  let open = new Set(panels.filter(isOpen));
  let waiting = new Set<Panel>();

  return (): void => {
    const asked = panels.filter((panel) => isOpen(panel) && !open.has(panel));
    latestFirst = [...asked, ...latestFirst.filter((panel) => !asked.includes(panel))];
    const wanted = latestFirst.filter((panel) => isOpen(panel) || waiting.has(panel));
    const changed: Partial<Record<Panel, boolean>> = {};
    let taken = 0;
    open = new Set();
    for (const panel of wanted) {
      const needed = width(panel);
      // What shows nothing here is left as it is.
      const stays = needed === 0 ? isOpen(panel) : taken === 0 || taken + needed <= room();
      if (stays) {
        open.add(panel);
        taken += needed;
      }
      if (stays !== isOpen(panel)) changed[panel] = stays;
    }
    waiting = new Set(wanted.filter((panel) => !open.has(panel)));
    if (Object.keys(changed).length > 0) setOpen(changed);
  };
}
