/*
 * Offers switches for the coding and music modes. Each reads its setting through `use()` and
 * writes it through `set()`.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { Section, SwitchRow } from '../../kit/controls/index.ts';
import { codingOn, musicOn } from './optional-modes.ts';

/** Modes that not everybody needs. */
export function ModesSection() {
  const coding = codingOn.use();
  const music = musicOn.use();
  // The music switch needs both `musicOk` and a music bridge on the platform; without either it is
  // left out.
  const canPlay = useAppStore((app) => app.musicOk && app.platform?.music !== undefined);
  return (
    <Section title={tx('模式')}>
      <SwitchRow
        label={tx('Coding（嵌入本机 VS Code）')}
        note={tx('Zarize 对话的侧边栏里可以打开 VS Code')}
        checked={coding}
        onChange={(on) => codingOn.set(on)}
      />
      {canPlay && (
        <SwitchRow label={tx('音乐（多轨编辑与 AI 作曲）')} checked={music} onChange={(on) => musicOn.set(on)} />
      )}
    </Section>
  );
}
