export { type DiagramTheme, diagramTheme } from './colours.ts';
export { type DiagramResult, diagramHtml } from './diagram-html.ts';
export { applyDiagramResult, drawDiagrams } from './draw-diagrams.ts';
export { normalizeDiagramSvg } from './normalize-svg.ts';
export { currentDiagramTheme, readDiagramColours } from './page-theme.ts';
export { renderDiagram } from './render-diagram.ts';
