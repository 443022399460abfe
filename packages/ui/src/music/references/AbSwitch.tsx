/*
 * Offers the A/B comparison in three places: a button with a settings menu, a compact form for the
 * transport bar, and entries for a menu. All of them share useAb, which reads the deliver view
 * store and sends the toggle through ab.ts. What is heard is therefore never held in a component;
 * local state covers just the busy flag and where a menu opens. TransportAb also repairs the
 * stored settings when the references change.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type Reference } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Check, ChevronDown, Headphones, Settings2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { IconButton, PopupMenu } from '../../kit/controls/index.ts';
import { useRow } from '../mirror/index.ts';
import { useMissingCapability, useMusicSession } from '../session/index.ts';
import { useDeliverView } from '../state/index.ts';
import { abMenuItems, normalizeAb, refreshAb, setReferenceAb, toggleAb } from './ab.ts';

/**
 * One shared array keeps its identity between renders. A new [] each time would run the effect on
 * references in TransportAb after each render.
 */
const NONE: readonly Reference[] = [];

const useReferences = (project: ProjectClient): readonly Reference[] =>
  useRow(project.mirror, 'project', PROJECT_ROW)?.metadata.references ?? NONE;

/** Whether a reference is heard, and why it can't be. */
function useAb() {
  const ab = useDeliverView((view) => view.ab);
  const missing = useMissingCapability('references');
  const live = useMusicSession((session) => session.conn === 'ready');
  const [busy, setBusy] = useState(false);
  // The button stays disabled until the engine's answer has been dealt with, so a second click
  // can't send the opposite request in between.
  const toggle = async () => {
    setBusy(true);
    await toggleAb();
    setBusy(false);
  };
  // Anything but 'mix' in listening is the id of a reference, so this comparison is enough to tell
  // that one is heard.
  return { ab, missing, live, hears: ab.listening !== 'mix', disabled: busy || !live || missing !== null, toggle };
}

interface SettingsProps {
  references: readonly Reference[];
  at: { x: number; y: number };
  onClose: () => void;
}

function AbSettings({ references, at, onClose }: SettingsProps) {
  const ab = useDeliverView((view) => view.ab);
  return <PopupMenu {...at} label={tx('A/B 设置…')} items={abMenuItems(references, ab)} onClose={onClose} />;
}

/** Hears a reference in place of the mix, and back. */
export function AbSwitch({ references, short }: { references: readonly Reference[]; short?: boolean }) {
  // Only the toggle obeys disabled. The settings button below needs no more than a ready session,
  // so the menu opens even while a toggle is running.
  const { missing, live, hears, disabled, toggle } = useAb();
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const name = tx('参考曲 A/B');
  return (
    <>
      <button
        type="button"
        className={hears ? 'btn p sm' : 'btn s sm'}
        aria-label={name}
        aria-pressed={hears}
        disabled={disabled}
        title={missing ?? (short ? name : undefined)}
        onClick={() => void toggle()}
      >
        {short ? 'A/B' : <Headphones size={14} aria-hidden />}
        {!short && name}
      </button>
      <IconButton
        label={tx('A/B 设置…')}
        disabled={!live}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          // Viewport coordinates: the menu starts at the button's left edge, 4 pixels under it.
          setMenu({ x: left, y: bottom + 4 });
        }}
      >
        {short ? <ChevronDown size={13} aria-hidden /> : <Settings2 size={14} aria-hidden />}
      </IconButton>
      {menu && <AbSettings references={references} at={menu} onClose={() => setMenu(null)} />}
    </>
  );
}

/** In the transport bar, while the song has references. Keeps in step what is heard, whoever changes them. */
export function TransportAb({ project }: { project: ProjectClient }) {
  const references = useReferences(project);
  const missing = useMissingCapability('references');
  const any = references.length > 0 && missing === null;
  useEffect(() => {
    // Read without subscribing, as the effect must follow the references and not each change of
    // the settings, some of which it makes itself.
    const { ab } = useDeliverView.getState();
    const sound = normalizeAb(ab, references);
    // When the reference being heard is removed, listening falls back to 'mix' and the engine has
    // to be told. If just a region or the matching was stale, correcting the store will do. Null
    // from normalizeAb means there is nothing to correct.
    if (sound && sound.listening !== ab.listening) void setReferenceAb(sound, sound.listening);
    else if (sound) useDeliverView.setState({ ab: sound });
  }, [references]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each song
  useEffect(() => {
    // Runs when the first reference appears, when the capability becomes available, and for
    // another project; later additions to the list don't ask again.
    if (any) void refreshAb();
  }, [any, project]);
  return any ? (
    <span className="mu-ref-transport">
      <AbSwitch references={references} short />
    </span>
  ) : null;
}

interface ItemsProps {
  project: ProjectClient | null;
  /** The engine runs the project now. */
  live: boolean;
  close: () => void;
}

function Items({ project, live, close }: ItemsProps & { project: ProjectClient }) {
  const references = useReferences(project);
  // While a reference is heard, the first item ignores disabled and needs just a live engine, so
  // the way back to the mix stays open even if the capability is missing.
  const { hears, disabled, toggle } = useAb();
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const any = references.length > 0;
  useEffect(() => {
    // Waits for the engine to run this project; live is a dependency, so the question is asked
    // once it does.
    if (any && live) void refreshAb();
  }, [any, live]);
  if (!any) return null;
  return (
    <>
      <button
        type="button"
        role="menuitemcheckbox"
        aria-checked={hears}
        className="menu-item"
        disabled={!live || (!hears && disabled)}
        onClick={() => {
          // The menu closes at once and doesn't wait for the engine's answer.
          close();
          void toggle();
        }}
      >
        <span className="menu-label">{tx('参考曲 A/B')}</span>
        {hears && <Check size={15} aria-hidden />}
      </button>
      <button
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        className="menu-item"
        disabled={!live}
        onClick={(event) => {
          const { left, top } = event.currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: top });
        }}
      >
        <span className="menu-label">{tx('A/B 设置…')}</span>
      </button>
      {menu && (
        <AbSettings
          references={references}
          at={menu}
          onClose={() => {
            // Leaving the settings also closes the menu they were opened from.
            setMenu(null);
            close();
          }}
        />
      )}
    </>
  );
}

/** The same for a menu; nothing without references. */
export function ReferenceAbItems({ project, ...rest }: ItemsProps) {
  // The key remounts the items for another project, so an open settings menu or a busy flag
  // doesn't carry over.
  return project ? <Items key={project.path} project={project} {...rest} /> : null;
}
