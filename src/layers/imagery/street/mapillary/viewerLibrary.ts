/** The photo viewer weighs a megabyte: this module is only ever loaded by `import()`. */

import 'mapillary-js/dist/mapillary.css';

export { GraphDataProvider, RenderMode, Viewer } from 'mapillary-js';
