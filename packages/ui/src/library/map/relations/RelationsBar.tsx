/*
 * Draws the controls that lie over the view of relations: one bar for switching views and
 * filtering, and one for the selected card. Their choices go into the `useRelationsView` store,
 * from which the scene is built again, so the bars need no callbacks from the canvas. The filter
 * by stage has two forms, a slider for numbers and a checklist in the menu for names, and
 * `stageRange` decides for both places which one appears. The lower bar shows one thing at a time:
 * a link being drawn comes first, then a previewed deletion, then the tools of the card or a hint.
 */
import { cardKey, type MindMap } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { addChildNode, createCard, mergeRuns } from '@lumivane/core/library';
import { deletionImpact } from '@lumivane/core/relations';
import { Crosshair, PanelRight, Plus, SlidersHorizontal, Spline, Unlink } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton, type MenuItem, PopupMenu, PromptDialog } from '../../../kit/controls/index.ts';
import { AskButton } from '../../reading/index.ts';
import { cardName, type RelationScene, useRelationsView } from '../../relations/index.ts';
import { MapExportMenu } from '../controls/MapExportMenu.tsx';
import { MapSwitch } from '../controls/MapSwitch.tsx';
import { MapTools } from '../controls/MapTools.tsx';
import { Pill } from '../controls/Pill.tsx';
import { RelationsSwitch } from '../controls/RelationsSwitch.tsx';
import { StepRunsSlider } from '../controls/StepRunsSlider.tsx';
import { StepSlider } from '../controls/StepSlider.tsx';
import { showInInspector } from './RelationCardNode.tsx';
import type { Linking } from './use-linking.ts';

const MOST_STEPS = 5;
/**
 * Compared with last minus first, so stages 1 to 41 still get a slider, while 1 to 42 are listed
 * by name.
 */
const MOST_SLIDER_STAGES = 40;

/**
 * The card joins the map's own set and hangs directly under the root; both changes belong to one
 * `edit`, so there is no step in which the card exists without a node.
 */
async function addCard(mapKey: string, title: string): Promise<void> {
  const { edit, selectCard } = useAppStore.getState();
  const added = await edit(tx('新建卡片'), (overlay) => {
    const map = overlay.map(mapKey);
    // For a key without a map nothing is created.
    if (!map) return null;
    const card = cardKey(createCard(overlay, { set: map.set, kind: 'topic', title }));
    addChildNode(overlay, mapKey, map.root.node, card);
    return card;
  });
  // A new card has no relations yet, so the filter for related cards would hide it just as it gets
  // selected.
  useRelationsView.getState().set({ onlyRel: false });
  selectCard(added);
}

/** Stages that count chapters or years lie on a slider; any others are listed by name. */
function stageRange(stages: string[]): [number, number] | null {
  // Only the ends are looked at, so the stages must come in rising order. An empty list gives NaN
  // at both ends, which fails `to > from` and ends in null.
  const [from, to] = [Number(stages[0]), Number(stages.at(-1))];
  // Only the plain form that `String(number)` gives back is accepted, since the slider turns its
  // numbers into stage names again: "03" would return as "3" and no longer match its stage.
  const areNumbers = stages.every((stage) => /^(0|[1-9]\d*)$/.test(stage));
  // A single stage has equal ends and so gets no slider. Gaps are allowed: "1", "2", "5" give [1,
  // 5].
  return areNumbers && to > from && to - from <= MOST_SLIDER_STAGES ? [from, to] : null;
}

/**
 * The stages join the menu only when the slider can't show them, so the two never offer the same
 * choice side by side.
 */
function useViewItems(stages: string[]): MenuItem[] {
  const { arrange, onlyRel, stages: chosen, set } = useRelationsView();
  const items: MenuItem[] = [
    { id: 'arrange', label: tx('把有关系的卡片排在一起'), checked: arrange, run: () => set({ arrange: !arrange }) },
    { id: 'only', label: tx('只看有关系的卡片'), checked: onlyRel, run: () => set({ onlyRel: !onlyRel }) },
  ];
  if (stages.length === 0 || stageRange(stages)) return items;
  // The choice is kept in the store and may name stages this scene lacks. Those are left out here:
  // with A and Z chosen and only A and B present, just A is ticked.
  const shown = stages.filter((stage) => chosen?.includes(stage));
  // Keeps a stage when exactly one of two things holds: it is shown, or it is the one being
  // flipped. With A and C shown of A, B, C, flipping B gives A, B, C, and flipping A gives C. The
  // result follows the order of `stages`.
  const flip = (stage: string) => stages.filter((each) => shown.includes(each) !== (each === stage));
  return [
    ...items,
    { heading: tx('阶段') },
    { id: 'all', label: tx('全部阶段'), checked: shown.length === 0, run: () => set({ stages: null }) },
    ...stages.map((stage) => ({
      id: `stage ${stage}`,
      label: stage,
      checked: shown.includes(stage),
      run: () => set({ stages: flip(stage) }),
    })),
  ];
}

interface RelationsBarProps {
  mapKey: string;
  map: MindMap;
  scene: RelationScene;
  /**
   * Leaves out the switch between maps.
   */
  chosenElsewhere?: boolean;
}

/** The way back to the tree, and what of the relations shows. */
export function RelationsBar({ mapKey, map, scene, chosenElsewhere }: RelationsBarProps) {
  const { stages } = scene;
  const { focus, steps, stages: chosen, set } = useRelationsView();
  const [naming, setNaming] = useState(false);
  const items = useViewItems(stages);
  const range = stageRange(stages);
  // Undoes what `mergeRuns` does for the slider's value, with both ends included: [2, 4] and [7,
  // 7] become "2", "3", "4", "7". A number inside a run is listed even if no stage bears it.
  const inRuns = (runs: [number, number][]) =>
    runs.flatMap(([from, to]) => Array.from({ length: to - from + 1 }, (_, step) => String(from + step)));
  return (
    <>
      <MapTools>
        {!chosenElsewhere && <MapSwitch map={map} />}
        <RelationsSwitch mapKey={mapKey} on />
        <button type="button" className="map-pill brief" title={tx('新建卡片')} onClick={() => setNaming(true)}>
          <Plus size={14} aria-hidden />
          <span>{tx('卡片')}</span>
        </button>
        <button
          type="button"
          className={focus ? 'map-pill brief on' : 'map-pill brief'}
          title={tx('只看选中的卡片周围')}
          aria-pressed={focus}
          onClick={() => set({ focus: !focus })}
        >
          <Crosshair size={14} aria-hidden />
          <span>{tx('聚焦')}</span>
        </button>
        <Pill className="brief" text={tx('显示')} title={tx('显示')} icon={<SlidersHorizontal size={14} aria-hidden />}>
          {(place) => <PopupMenu {...place} items={items} />}
        </Pill>
        <MapExportMenu
          mk={mapKey}
          image={async () => (await import('./picture.tsx')).exportRelationsPicture(map.title, scene)}
        />
      </MapTools>
      {focus && (
        <div className="map-bar relations-slider">
          <span>{tx('{n} 步以内', { n: steps })}</span>
          <StepSlider
            aria-label={tx('聚焦')}
            max={MOST_STEPS}
            value={steps}
            onChange={(value) => set({ steps: value })}
          />
        </div>
      )}
      {range && (
        <div className="map-bar relations-slider">
          <span>{chosen ? tx('阶段') : tx('全部阶段')}</span>
          <StepRunsSlider
            aria-label={tx('阶段')}
            range={range}
            value={chosen && mergeRuns(chosen.map((stage) => [Number(stage), Number(stage)]))}
            onChange={(runs) => set({ stages: runs && inRuns(runs) })}
          />
        </div>
      )}
      {naming && (
        <PromptDialog
          title={tx('新建卡片')}
          initial=""
          placeholder={tx('标题')}
          ok={tx('新建')}
          onDone={(title) => {
            // The dialog closes whatever the answer was; without a title no card is made.
            setNaming(false);
            if (title) void addCard(mapKey, title);
          }}
        />
      )}
    </>
  );
}

/**
 * The status role lets screen readers announce the text without moving the focus. The button to
 * cancel appears only when there is something to end.
 */
function Notice({ text, onEnd }: { text: string; onEnd?: () => void }) {
  return (
    <div className="card-bar relations-notice" role="status">
      <span>{text}</span>
      {onEnd && (
        <button type="button" className="map-pill" onClick={onEnd}>
          {tx('取消')}
        </button>
      )}
    </div>
  );
}

/** What can be done with the selected card, or what is going on. */
export function SelectionBar({ scene, linking }: { scene: RelationScene; linking: Linking }) {
  // The assertion makes an open vault a precondition for showing this bar.
  const vault = useAppStore((app) => app.vault!);
  const card = useAppStore((app) => app.card);
  const { whatIf, set } = useRelationsView();
  // While a link is being drawn, the next press on a card picks its other end, so the tools for
  // the selected card give way to this notice.
  if (linking.from !== null) return <Notice text={tx('点一下要连的那张卡片')} onEnd={linking.cancel} />;
  // The previewed card may have left the vault in the meantime; the preview is then passed over.
  if (whatIf !== null && vault.known.card(whatIf)) {
    // Reckoned on the vault and not on the scene, so the counts can include cards that the current
    // filters keep out of the picture.
    const { dangling, safe } = deletionImpact(vault.known, whatIf);
    const counts = { name: cardName(vault.known.card(whatIf)), lost: dangling.length, safe: safe.length };
    const text = tx('假如没有「{name}」：{lost} 张失去依托，{safe} 张相关的不受影响', counts);
    return <Notice text={text} onEnd={() => set({ whatIf: null })} />;
  }
  // The selection is shared with the rest of the app and may be a card that isn't drawn here. The
  // hint then shows only if the scene has no edges at all; otherwise the bar stays empty.
  if (card === null || !scene.nodes.some((node) => node.card === card)) {
    return scene.edges.length === 0 && <Notice text={tx('还没有关系。选中一张卡片，把它的圆点拖到另一张上。')} />;
  }
  // The button for linking needs a box stored under the card's own id, because the canvas starts
  // its line there. Boxes are stored by node key, so being in the scene is not enough for that.
  return (
    <div className="card-bar" role="toolbar" aria-label={tx('卡片')}>
      {scene.boxes.has(card) && (
        <button type="button" className="map-pill" onClick={() => linking.begin(card)}>
          <Spline size={14} aria-hidden />
          <span>{tx('连到…')}</span>
        </button>
      )}
      <IconButton label={tx('假如删掉这张卡片')} onClick={() => set({ whatIf: card })}>
        <Unlink size={15} aria-hidden />
      </IconButton>
      <IconButton label={tx('编辑卡片')} onClick={showInInspector}>
        <PanelRight size={15} aria-hidden />
      </IconButton>
      <AskButton subject={() => ({ cards: [card] })} />
    </div>
  );
}
