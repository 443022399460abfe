/*
 * Draws a bot's avatar as an inline SVG and offers a picker for its shape and colour. Two tables
 * hold the choices, and their keys are the values that an avatar stores. `BotAvatar` looks both up
 * and falls back where a value is missing or unknown, so it can draw a bot that isn't loaded yet.
 * The picker lists the same tables and leaves the chosen state to its parent.
 */
import type { BotAvatar as Avatar } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { CSSProperties } from 'react';
import './bots.css';

/**
 * Each path is drawn for a box of 40 by 40, the `viewBox` below. The labels are functions, so that
 * they are translated when drawn and not once when the module loads.
 */
const SHAPES: Record<string, { label: () => string; path: string }> = {
  dot: { label: () => tx('圆点'), path: 'M20 3a17 17 0 1 1 0 34a17 17 0 0 1 0-34Z' },
  pebble: { label: () => tx('卵石'), path: 'M13 5C24 1 37 6 37 18S29 36 18 36S3 30 3 20S6 8 13 5Z' },
  drop: { label: () => tx('水滴'), path: 'M20 2C26 9 35 15 35 24A15 14 0 0 1 5 24C5 15 14 9 20 2Z' },
  leaf: { label: () => tx('叶子'), path: 'M4 36V18C4 9 11 4 20 4H36V20C36 30 30 36 20 36Z' },
  spark: {
    label: () => tx('星芒'),
    path: 'M20 2C23 9 26 11 38 20C26 29 23 31 20 38C17 31 14 29 2 20C14 11 17 9 20 2Z',
  },
  cloud: { label: () => tx('云朵'), path: 'M11 33A9 9 0 0 1 8 16A11 11 0 0 1 28 12A10.5 10.5 0 0 1 30 33Z' },
  shell: { label: () => tx('贝壳'), path: 'M20 4C31 4 38 13 37 22C36 31 29 36 20 36S4 31 3 22C2 13 9 4 20 4Z' },
  moon: { label: () => tx('月亮'), path: 'M16 3A17 17 0 1 0 37 25C28 27 17 17 16 3Z' },
};

/**
 * A key is also the end of a CSS variable's name, so a new colour needs its `--c-` variable in the
 * styles.
 */
const COLORS: Record<string, () => string> = {
  blue: () => tx('蓝'),
  teal: () => tx('青'),
  green: () => tx('绿'),
  yellow: () => tx('黄'),
  orange: () => tx('橙'),
  red: () => tx('红'),
  purple: () => tx('紫'),
  gray: () => tx('灰'),
};

/**
 * 'teal' gives 'var(--c-teal)', and an unlisted 'pink' gives 'var(--c-gray)'. `hasOwn` keeps
 * inherited names such as 'constructor' from passing as colours, and only listed names get into
 * the style.
 */
export const botColor = (color: string): string => `var(--c-${Object.hasOwn(COLORS, color) ? color : 'gray'})`;

interface BotAvatarProps {
  avatar: Avatar | undefined;
  size: number;
  working?: boolean;
}

export function BotAvatar({ avatar, size, working = false }: BotAvatarProps) {
  // No avatar, no shape or an unlisted one gives the dot.
  const shape = SHAPES[avatar?.shape ?? ''] ?? SHAPES.dot!;
  // The x of the left eye, the x of the right eye, and the y of both. The moon's body lies to the
  // lower left, so its eyes sit closer together, further left and lower than in the other shapes.
  const eyes = avatar?.shape === 'moon' ? [12, 19, 24] : [15, 25, 20];
  return (
    <svg
      className={working ? 'bot-avatar working' : 'bot-avatar'}
      width={size}
      height={size}
      viewBox="0 0 40 40"
      style={{ color: botColor(avatar?.color ?? '') }}
      aria-hidden
    >
      <path d={shape.path} fill="currentColor" />
      <circle cx={eyes[0]} cy={eyes[2]} r="2.4" className="bot-eye" />
      <circle cx={eyes[1]} cy={eyes[2]} r="2.4" className="bot-eye" />
    </svg>
  );
}

interface AvatarPickerProps {
  shape: string;
  color: string;
  /**
   * Without it the row of shapes is left out, and only the colour can be chosen.
   */
  onShape?: (shape: string) => void;
  onColor: (color: string) => void;
  size?: number;
}

export function AvatarPicker({ shape, color, onShape, onColor, size = 34 }: AvatarPickerProps) {
  // The tint follows the chosen colour, so that the styles can use it anywhere inside the picker.
  return (
    <div className="avatar-picker" style={{ '--tint': botColor(color) } as CSSProperties}>
      {onShape && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as one row of buttons
        <div role="group" aria-label={tx('形状')}>
          {Object.entries(SHAPES).map(([id, { label }]) => (
            <button
              key={id}
              type="button"
              title={label()}
              aria-label={label()}
              aria-pressed={id === shape}
              onClick={() => onShape(id)}
            >
              <BotAvatar avatar={{ shape: id, color }} size={size} />
            </button>
          ))}
        </div>
      )}
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as one row of buttons */}
      <div role="group" aria-label={tx('颜色')}>
        {Object.entries(COLORS).map(([id, label]) => (
          <button
            key={id}
            type="button"
            className="bot-swatch"
            title={label()}
            aria-label={label()}
            aria-pressed={id === color}
            style={{ color: botColor(id) }}
            onClick={() => onColor(id)}
          />
        ))}
      </div>
    </div>
  );
}
