import { create } from 'zustand';

interface RelationsViewFields {
  /** Edges that don't touch the selected card are dimmed. */
  focus: boolean;
  /** How many relations away from the selected card is still shown. */
  steps: number;
  /** The stages whose relations are shown; null for all. */
  stages: string[] | null;
  /** Key of the card whose deletion is being previewed. */
  whatIf: string | null;
  /** Keys of the bundles that are shown opened. */
  expanded: ReadonlySet<string>;
  /** Only cards that have relations. */
  onlyRel: boolean;
  /** Related cards stand next to each other; else every card keeps its place in the map. */
  arrange: boolean;
}

interface RelationsView extends RelationsViewFields {
  set(fields: Partial<RelationsViewFields>): void;
  /** Opens a bundle, or closes it. */
  toggle(key: string): void;
}

/** How this window shows the relations between cards. */
export const useRelationsView = create<RelationsView>()((set) => ({
  focus: false,
  steps: 1,
  stages: null,
  whatIf: null,
  expanded: new Set(),
  onlyRel: false,
  arrange: true,
  set: (fields) => set(fields),
  toggle: (key) =>
    set(({ expanded }) => {
      const next = new Set(expanded);
      if (!next.delete(key)) next.add(key);
      return { expanded: next };
    }),
}));
