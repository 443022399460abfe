import type { ShowWidgetArgs } from '../../widgets/index.ts';
import { chartGuide } from './chart.ts';
import { controlsGuide } from './controls.ts';
import { coreGuide } from './core.ts';
import { diagramGuide, stepperGuide } from './drawings.ts';
import { htmlGuide } from './html.ts';

/** The paragraphs of each module, in the interface language. */
const WIDGET_GUIDES = {
  core: coreGuide,
  chart: chartGuide,
  controls: controlsGuide,
  stepper: stepperGuide,
  diagram: diagramGuide,
  html: htmlGuide,
};

export type GuideModule = keyof typeof WIDGET_GUIDES;

export const WIDGET_GUIDE_MODULES = Object.keys(WIDGET_GUIDES) as GuideModule[];

export const widgetGuideText = (module: GuideModule): string => WIDGET_GUIDES[module]().join('\n\n');

/** What the reference samples take for granted. */
const SAMPLE_STATE = { r: 0.05, years: 20, show: true, tilt: 0 };

/** Every sample as a model reads it, made into the arguments of a call: for tests and for looking at them. */
export const widgetExamples = (): (ShowWidgetArgs & { module: GuideModule })[] =>
  WIDGET_GUIDE_MODULES.flatMap((module) =>
    [...widgetGuideText(module).matchAll(/```(json|html)\n([\s\S]+?)\n```/g)].map(([, language, code = '']) => {
      const head = { module, title: module, fallback: module };
      if (language === 'html') return { ...head, html: code };
      const value = JSON.parse(code.replaceAll('[…]', '[]'));
      if (value.title && value.spec) return { module, ...value };
      return { ...head, spec: value.layout ? value : { v: 1, state: SAMPLE_STATE, layout: value } };
    }),
  );
