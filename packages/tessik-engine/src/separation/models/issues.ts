/*
 * Turns the models, the paths of unreadable tables and a flag for a slow computer into remarks for
 * the user. Models that can't run are grouped by what they lack, so each kind of lack gives at
 * most one remark, which names its models in `params`. Each unreadable table gets a remark of its
 * own, with its path in the text. With nothing to tell, the list is empty.
 */
import type { Remark } from '../../engine/index.ts';
import type { Model } from './model.ts';

/** With the names of the models that it concerns. */
export type ModelIssue = Remark & { params?: { models: string[] } };

const SLOW: Remark = {
  code: 'models.slow',
  severity: 'warn',
  message: {
    zh: '这台电脑上分离要慢得多，大约三倍的时间：没有适合它的快速版本',
    en: 'Separating takes about three times as long on this computer: there is no quick version for it',
  },
};

/** What the user can do so that more models run. */
export function issuesOf(models: readonly Model[], unreadable: readonly string[], isSlow: boolean): ModelIssue[] {
  const issues: ModelIssue[] = [];
  // A model that can run has no `lacks` and so falls into neither list.
  const lacking = (what: Model['lacks']) => models.filter(({ lacks }) => lacks === what).map(({ name }) => name);
  const [parameters, conversion] = [lacking('parameters'), lacking('conversion')];
  if (parameters.length > 0)
    issues.push({
      code: 'models.no_parameters',
      severity: 'warn',
      message: { zh: '这些模型缺参数，还不能用', en: 'These models can’t be used: their parameters are missing' },
      fixHint: {
        zh: '参数在 UVR 的 model_data.json 里',
        en: 'They stand in UVR’s model_data.json',
      },
      params: { models: parameters },
    });
  if (conversion.length > 0)
    issues.push({
      code: 'models.not_converted',
      severity: 'warn',
      message: { zh: '这些模型要先转换', en: 'These models have to be converted first' },
      fixHint: { zh: '转成 ONNX，文件名不变', en: 'To ONNX, under the same name' },
      params: { models: conversion },
    });
  for (const path of unreadable)
    issues.push({
      code: 'models.bad_table',
      severity: 'warn',
      message: { zh: `这不是参数表，读不出来：${path}`, en: `This is no table of parameters: ${path}` },
    });
  // The shared object itself goes into the list, so a caller that changed it would change it for
  // later calls too.
  if (isSlow) issues.push(SLOW);
  return issues;
}
