/** Lends an unseen element of the page, in which what is to be exported can be laid out and measured. */
export async function withStage<Result>(work: (stage: HTMLElement) => Promise<Result>): Promise<Result> {
  const stage = Object.assign(document.createElement('div'), { className: 'export-stage', inert: true });
  document.body.append(stage);
  try {
    return await work(stage);
  } finally {
    stage.remove();
  }
}
