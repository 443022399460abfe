/*
 * Draws the badge that stands for a shell, and a grid of buttons for choosing one. A badge finds
 * its shell in the hub's catalog, asks for the icon through a cache that all badges share, and
 * shows the first thing it can: an empty box while it waits, then the icon, a drawn mark or a
 * letter. The grid passes only ids, so each badge in it does its own lookup.
 */
import type { CatalogShell, ShellIcon, ShellId } from '@lumivane/core/channels';
import { Waypoints } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { useHub } from '../hub/index.ts';
import { agentBridge, Spinner, useAnswer } from '../thread/index.ts';

const ICON_RATIO = 0.9;
const SMALLEST_ICON = 10;

/**
 * Holds promises, not results, so badges of one shell that mount together share a single request.
 * A null answer, also one that came from a rejected request, is kept and not asked for again.
 */
const icons = new Map<ShellId, Promise<ShellIcon | null>>();

function iconOf(id: ShellId): Promise<ShellIcon | null> {
  if (!icons.has(id))
    icons.set(
      id,
      Promise.resolve(agentBridge()?.shellIcon(id) ?? null).catch(() => null),
    );
  return icons.get(id)!;
}

interface Mark {
  /**
   * Needs two colours or more, as `DrawnMark` divides by the count less one. Four stops land at 0,
   * 1/3, 2/3 and 1.
   */
  stops: string[];
  shape: ReactNode;
}

/**
 * `themed('orange', a, b)` gives `var(--mk-orange1, a)` and `var(--mk-orange2, b)`, so a
 * stylesheet can override a colour and the default holds where it doesn't.
 */
const themed = (hue: string, ...defaults: string[]) =>
  defaults.map((color, at) => `var(--mk-${hue}${at + 1}, ${color})`);

/** On a grid of 16 units. */
const MARKS: Record<string, Mark | undefined> = {
  spark: {
    stops: themed('orange', '#e8935f', '#c8552f'),
    shape: (
      <>
        <circle cx="8" cy="8" r="1" />
        {Array.from({ length: 12 }, (_, ray) => (
          <path key={ray} d="M8 1.2v3" transform={`rotate(${ray * 30} 8 8)`} />
        ))}
      </>
    ),
  },
  arch: {
    stops: ['#4c8df6', '#3fae6a', '#f2b632', '#e4574c'],
    shape: <path d="M2 14C5 12 4.5 2.5 8 2.5S11 12 14 14" />,
  },
};

/**
 * The gradient is laid over the 16-unit grid and not over each path's own box. A vertical ray of
 * `spark` has a box without width, and a gradient relative to that would not be painted.
 */
function DrawnMark({ mark: { stops, shape }, size }: { mark: Mark; size: number }) {
  // `url(#…)` is looked up in the whole document, so each drawn mark needs an id of its own.
  const gradient = useId();
  const paint = `url(#${gradient})`;
  return (
    <svg
      className="shell-mark"
      width={size}
      height={size}
      viewBox="0 0 16 16"
      stroke={paint}
      fill={paint}
      aria-hidden="true"
    >
      <linearGradient id={gradient} gradientUnits="userSpaceOnUse" x1="0" y1="0" x2="16" y2="16">
        {stops.map((stopColor, at) => (
          <stop key={at} offset={at / (stops.length - 1)} style={{ stopColor }} />
        ))}
      </linearGradient>
      {shape}
    </svg>
  );
}

/** Stands for a shell: its application's icon, a drawn mark, or its first letter. */
export function ShellBadge({ shell: given, shellId, size }: { shell?: CatalogShell; shellId?: ShellId; size: number }) {
  const shell = useHub(({ catalog }) => given ?? catalog.find(({ id }) => id === shellId));
  const icon = useAnswer(shell?.id ?? '', () => iconOf(shell!.id));
  // A `size` of 16 gives round(14.4) = 14, and a `size` of 8 gives 7, which is raised to 10.
  const side = Math.max(SMALLEST_ICON, Math.round(size * ICON_RATIO));
  const mark = MARKS[shell?.mark ?? ''];
  const box = { width: side, height: side };
  if (!shell) return <Waypoints size={side} aria-hidden />;
  // No answer yet. The box already has its final size, so nothing moves when the icon comes. An
  // answer without an icon goes on to the mark or the letter.
  if (!icon) return <i className="shell-badge" style={box} />;
  if (icon.value)
    return <img className="shell-badge" data-light={icon.value.light} style={box} src={icon.value.url} alt="" />;
  if (mark) return <DrawnMark mark={mark} size={side} />;
  return (
    <i className="shell-badge letter" style={{ ...box, fontSize: side * 0.7 }} aria-hidden>
      {shell.name[0]?.toUpperCase()}
    </i>
  );
}

interface ShellChoiceGridProps {
  label: string;
  options: { id: ShellId; label: string; title?: string; busy?: boolean; off?: boolean }[];
  value?: ShellId;
  onChange: (id: ShellId) => void;
  /** Without it an option that is off can't be pressed. */
  onOff?: (id: ShellId) => void;
}

/**
 * A press on an option that is off goes to `onOff` and never to `onChange`; a press on the one
 * already chosen does nothing. A busy option is disabled whatever else holds.
 */
export function ShellChoiceGrid({ label, options, value, onChange, onOff }: ShellChoiceGridProps) {
  return (
    <fieldset className="shell-grid">
      <legend className="menu-heading">{label}</legend>
      {options.map(({ id, label, title, busy, off }) => (
        <button
          key={id}
          type="button"
          title={title}
          aria-pressed={id === value}
          data-off={off}
          disabled={busy || (off && !onOff)}
          onClick={() => (off ? onOff?.(id) : id !== value && onChange(id))}
        >
          {busy ? <Spinner /> : <ShellBadge shellId={id} size={16} />}
          <span>{label}</span>
        </button>
      ))}
    </fieldset>
  );
}
