import { tx } from '@lumivane/core/i18n';
import { Section } from '../../kit/controls/index.ts';
import { StreamControls } from './StreamSection.tsx';

/** The live stream without the way through a song's delivery. */
export default function StreamSettings() {
  return (
    <Section title={tx('实时同步流')}>
      <div className="row">
        <div className="mu-dl-report">
          <StreamControls />
        </div>
      </div>
    </Section>
  );
}
