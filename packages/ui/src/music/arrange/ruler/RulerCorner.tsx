/*
 * Renders the corner beside the ruler: tool buttons, an onset switch, registered extra parts and
 * the row captions. Buttons write straight to the shared stores, and the component renders again
 * from them, so it holds no state of its own.
 */
import { tx } from '@lumivane/core/i18n';
import { ChartNoAxesColumn, Eraser, Merge, MousePointer2, Scissors } from 'lucide-react';
import { IconButton } from '../../../kit/controls/index.ts';
import { cornerParts } from '../../places/index.ts';
import { useMissingCapability } from '../../session/index.ts';
import { type ArrangeTools, useArrangeTools } from '../../state/index.ts';
import { useTransientView } from '../lanes/transients.ts';

/**
 * Labels are functions so that tx runs at each render instead of once when the module loads.
 */
const TOOLS: [tool: ArrangeTools['tool'], icon: typeof Eraser, label: () => string][] = [
  ['pointer', MousePointer2, () => tx('选择与移动')],
  ['scissors', Scissors, () => tx('剪刀')],
  ['glue', Merge, () => tx('粘合')],
  ['eraser', Eraser, () => tx('橡皮')],
];

/** The clip tools, and what each row of the ruler holds. */
export function RulerCorner() {
  const tool = useArrangeTools((tools) => tools.tool);
  const { on, busy } = useTransientView();
  // Null means that nothing is missing. Otherwise the onset button is left out altogether rather
  // than disabled.
  const transients = useMissingCapability('transients') === null;
  return (
    <div className="mu-corner">
      <div className="mu-tools" role="toolbar" aria-label={tx('片段工具')}>
        {TOOLS.map(([id, Icon, label]) => (
          <IconButton
            key={id}
            label={label()}
            pressed={tool === id}
            onClick={() => useArrangeTools.setState({ tool: id })}
          >
            <Icon size={15} aria-hidden />
          </IconButton>
        ))}
        {transients && (
          <IconButton
            label={tx('显示录音的起音')}
            pressed={on}
            aria-busy={busy}
            onClick={() => useTransientView.setState({ on: !on })}
          >
            <ChartNoAxesColumn size={15} aria-hidden />
          </IconButton>
        )}
        {cornerParts.all().map(({ id, component: Part }) => (
          <Part key={id} />
        ))}
      </div>
      <span>{tx('曲速')}</span>
      <span>{tx('拍号')}</span>
      <span>{tx('和弦')}</span>
      <span>{tx('段落')}</span>
    </div>
  );
}
