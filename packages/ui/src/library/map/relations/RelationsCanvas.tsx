/*
 * Draws the cards and their relations on a stage that can be panned and zoomed, and turns presses
 * and Escape into selecting, linking and editing. The scene is built first; the camera is then
 * fitted to it, and a selected card that was carried out of sight is brought back. While
 * `linking.from` is set, a press on a card or on the empty stage ends the linking instead of
 * changing the selection. New and existing links both reach the editor through the one `draft`
 * state.
 */
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { Camera, MIN_ZOOM, panAndZoom, ZoomBar } from '../../pan-zoom/index.ts';
import {
  type RelationDraft,
  RelationEdgeLine,
  RelationEditor,
  type RelationScene,
  type SceneNode,
  useRelationsView,
} from '../../relations/index.ts';
import { touches } from '../scene/arrangement.ts';
import type { MapCanvasProps } from '../view/MapCanvas.tsx';
import { RelationCardNode } from './RelationCardNode.tsx';
import { RelationsBar, SelectionBar } from './RelationsBar.tsx';
import { useLinking } from './use-linking.ts';
import { useEmphasis, useRelationScene } from './use-scene.ts';
import './relations-view.css';

/**
 * Reads the state of the moment inside handlers and effects, without subscribing the component to
 * it.
 */
const app = useAppStore.getState;
/** Smaller than this, names can't be read: a large view opens around one card rather than whole. */
const READABLE = 0.35;
/**
 * The zoom used when the view opens around one card.
 */
const NEAR = 0.7;
const MARGIN = 40;
/**
 * Room for the bars that cover the top of the stage, in units of the canvas.
 */
const BARS = 96;

/** Shows everything at first and whenever the layout changes, until the user has moved the view. */
function useCamera(scene: RelationScene) {
  const stage = useRef<HTMLDivElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const [camera, setCamera] = useState<Camera>();
  // A ref, since noting a movement must not render the view again.
  const moved = useRef(false);
  const latest = useRef(scene);
  // The fitting effect runs again only when the bounds change, and its resize observer lives on
  // between runs. Through this ref it finds the boxes of the current scene rather than those it
  // started with.
  latest.current = scene;
  // The camera needs both elements, which exist only once mounted. Keeping it in state causes
  // another render, after which the effects that wait for it can run.
  useLayoutEffect(() => {
    const made = new Camera(stage.current!, world.current!);
    // A press on a card's handle starts a link, so it must not drag the canvas along.
    const mayPan = ({ target }: PointerEvent) => !(target as Element).closest('.link-handle');
    const onPan = () => {
      moved.current = true;
    };
    const stop = panAndZoom(made.stage, made, { mayPan, onPan, onPinch: onPan });
    // Turning the wheel counts as the user's own movement too. The listener only takes note and
    // never prevents the default, so it can be passive.
    made.stage.addEventListener('wheel', onPan, { passive: true });
    setCamera(made);
    return () => {
      stop();
      made.stop();
    };
  }, []);

  // Single numbers are compared by value, so a rebuilt scene with the same bounds doesn't set off
  // another fit.
  const { x, y, w, h } = scene.bounds;
  // Joined into a string for the same reason: an object made here would differ on every call.
  const arranged = useRelationsView(({ arrange, onlyRel }) => `${arrange} ${onlyRel}`);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another arrangement is a new picture
  useLayoutEffect(() => {
    // Must stay above the fitting effect. Effects run in the order they are declared, so when a
    // new arrangement changes the bounds in the same commit, `fit` already finds the flag cleared.
    moved.current = false;
  }, [arranged]);
  useLayoutEffect(() => {
    if (!camera) return;
    const fit = () => {
      // Once the user has moved the view, neither new bounds nor a resized window may take it
      // away.
      if (moved.current) return;
      // The box grows upwards only: bounds with y 0 and height 500 are fitted as y -96 and height
      // 596, which keeps the top cards clear of the bars.
      const whole = camera.viewOf({ x, y: y - BARS, w, h: h + BARS }, 1, MIN_ZOOM, MARGIN);
      const { boxes } = latest.current;
      // The selected card if it is drawn, otherwise the first box of the scene. An empty scene has
      // neither and keeps the whole view.
      const first = boxes.get(app().card ?? '') ?? boxes.values().next().value;
      camera.set(whole.zoom < READABLE && first ? camera.viewOf(first, NEAR, NEAR) : whole);
    };
    // Called directly so that the view is right before the browser paints; the observer's first
    // report comes later.
    fit();
    const resizing = new ResizeObserver(fit);
    resizing.observe(camera.stage);
    return () => resizing.disconnect();
  }, [camera, x, y, w, h]);
  return { stage, world, camera };
}

/** Brings the selected card into view when that is asked for, or when a new layout has carried it out of sight. */
function useRevealed(camera: Camera | undefined, scene: RelationScene): void {
  const nonce = useAppStore((state) => state.reveal?.nonce);
  const last = useRef({ nonce, scene });
  useEffect(() => {
    const before = last.current;
    // Stored before the early return, so that the next run compares with this one even when
    // nothing was moved.
    last.current = { nonce, scene };
    const card = app().card ?? '';
    const [box, was] = [scene.boxes.get(card), before.scene.boxes.get(card)];
    // A card that is in sight even by an edge is left where it is.
    if (!camera || !box || touches(box, camera.sight)) return;
    // Without a new request, only a changed place moves the camera, so a user who pans away from
    // the selected card isn't pulled back. A card that had no box before counts as moved.
    if (nonce !== before.nonce || box.x !== was?.x || box.y !== was.y)
      camera.glideTo(camera.viewOf(box, camera.view.zoom, camera.view.zoom));
  }, [camera, scene, nonce]);
}

/** A map's cards with the relations between them, in place of its tree. */
export default function RelationsCanvas({ mapKey, map, floating }: MapCanvasProps) {
  const scene = useRelationScene(map);
  const selected = useAppStore((state) => state.card);
  const { edges, stateOf } = useEmphasis(scene);
  const { stage, world, camera } = useCamera(scene);
  const [draft, setDraft] = useState<RelationDraft | null>(null);
  const linking = useLinking(camera, (from, to) => {
    // The new draft has no `link`, which sets it apart from one opened by `edit`.
    app().selectCard(from);
    setDraft({ from, to });
  });
  useRevealed(camera, scene);
  // The store outlives this component, so a preview left on would still be there when the view
  // opens again.
  useEffect(() => () => useRelationsView.getState().set({ whatIf: null }), []);

  // A relation is named by the card that owns it and its index among that card's links. It is
  // looked up at the moment of the press; if it is gone, no editor opens.
  const edit = (owner: string, index: number) => {
    const link = app().vault?.known.card(owner)?.links?.[index];
    if (link) setDraft({ from: owner, to: link.to, link });
  };
  // A node that stands for a link opens that link's editor besides selecting its card.
  const press = ({ card, link }: SceneNode) => {
    if (linking.from !== null) return linking.finish(card);
    app().patch({ multi: [] });
    app().selectCard(card);
    if (link) edit(link.owner, link.index);
  };
  // Lets go in two stages: the first call only ends a link being drawn, and the next one clears
  // the preview and the selection.
  const letGo = () => {
    if (linking.from !== null) return linking.cancel();
    useRelationsView.getState().set({ whatIf: null });
    app().selectCard(null);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // With nothing to let go of, Escape travels on to whatever surrounds the view.
    if (event.key !== 'Escape' || (linking.from === null && selected === null)) return;
    event.stopPropagation();
    letGo();
  };
  // Undefined unless a link is being drawn from a card that has a box; the line and the stage's
  // linking style depend on it.
  const start = scene.boxes.get(linking.from ?? '');
  const showAll = () => camera?.glideTo(camera.viewOf(scene.bounds));

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape, wherever the focus is inside
    <div className="mindmap relations-view" onKeyDown={onKeyDown}>
      {/* biome-ignore lint/a11y: Escape does the same */}
      <div
        ref={stage}
        className={start ? 'map-stage linking' : 'map-stage'}
        role="group"
        aria-label={tx('关系视图')}
        tabIndex={-1}
        onPointerDown={linking.onPress}
        onPointerMove={linking.follow}
        onClick={(event) => event.target === event.currentTarget && linking.isClick(event) && letGo()}
      >
        <div ref={world} className="map-world">
          {edges.map((edge) => (
            <RelationEdgeLine
              key={edge.id}
              edge={edge}
              boxes={scene.boxes}
              onEdit={edge.bundle ? () => useRelationsView.getState().toggle(edge.bundle!) : edit}
            />
          ))}
          {start && (
            <svg className="map-lines" aria-hidden="true">
              <line
                ref={linking.line}
                className="link-line"
                x1={start.x + start.w / 2}
                y1={start.y + start.h / 2}
                x2={start.x + start.w / 2}
                y2={start.y + start.h / 2}
              />
            </svg>
          )}
          {scene.nodes.map((node) => (
            <RelationCardNode
              key={node.key}
              node={node}
              box={scene.boxes.get(node.key)!}
              selected={node.card === selected}
              state={stateOf(node)}
              onPress={press}
              handle={linking.handle}
            />
          ))}
        </div>
      </div>
      <div className="map-top">
        <RelationsBar mapKey={mapKey} map={map} scene={scene} chosenElsewhere={floating} />
        <SelectionBar scene={scene} linking={linking} />
      </div>
      {camera && <ZoomBar camera={camera} onShowAll={showAll} />}
      {draft && <RelationEditor draft={draft} onClose={() => setDraft(null)} />}
    </div>
  );
}
