/*
 * Offers one tool that answers from the application's own user guide, asking for the guide's text
 * at each call and letting guideSection pick the part.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { guideSection, readGuide } from '../../user-guide/index.ts';
import { defineTool, type MainTool, parameters, text } from './tool.ts';

export const guideTools = (): MainTool[] => [
  defineTool<{ section?: string }>({
    name: 'read_app_guide',
    label: tx('查看使用说明'),
    hint: tx('查 Lumivane 自己的功能和快捷键'),
    description: mt(
      '读 Lumivane（你所在的这个应用）的使用说明。用户问到应用的功能、快捷键、设置或数据放在哪里时，先读再回答。不带 section 时返回全文；没有相符的标题时返回所有标题。',
      'Read the user guide of Lumivane, the application you run in. Read it before answering questions about its features, shortcuts, settings or where data lives. Without section you get all of it; when no heading matches, the list of headings.',
    ),
    parameters: parameters({}, { section: text(mt('标题里的词', 'Words from a heading')) }),
    // A missing section is passed on as undefined, so the choice between the full text, one
    // section and the list of headings lies with guideSection.
    run: async ({ section }) => guideSection(await readGuide(), section),
  }),
];
