export { drawDiagrams, drawLightDiagrams } from './draw-diagrams.ts';
export { normalizeDiagramSvg } from './normalize-svg.ts';
