/*
 * Offers a bot's three permission modes in a picker row and reports the chosen one; the current
 * value is derived from the config by permissionsOf.
 */
import { type BotConfig, type BotPermMode, permissionsOf } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { ReactNode } from 'react';
import { PickerRow } from '../kit/controls/index.ts';

/**
 * Functions, so that labels are translated when drawn and not when the module loads.
 */
const MODES: Record<BotPermMode, () => string> = {
  auto: () => tx('自动审核'),
  ask: () => tx('手动审核'),
  bypass: () => tx('跳过权限确认'),
};

interface PermissionsRowProps {
  label: ReactNode;
  config: BotConfig;
  onChange: (permissions: BotPermMode) => void;
}

/** When a bot asks its owner. */
export function PermissionsRow({ label, config, onChange }: PermissionsRowProps) {
  // The array sets the order of the options. A new mode needs an entry here too, since the type
  // checks only the labels.
  return (
    <PickerRow
      label={label}
      value={permissionsOf(config)}
      options={(['auto', 'ask', 'bypass'] as const).map((mode) => ({ value: mode, label: MODES[mode]() }))}
      onChange={onChange}
    />
  );
}
