import { defineConfig } from 'vite';
import page from '../../vite.config.ts';

/** The bare page goes where the server finds it, built as the real one is. */
export default defineConfig({
  ...page,
  root: import.meta.dirname,
  base: '/bench/',
  publicDir: false,
  logLevel: 'warn',
  build: {
    ...page.build,
    outDir: '../../dist/bench',
    emptyOutDir: true,
    rolldownOptions: { input: `${import.meta.dirname}/bareGlobe.html` },
  },
});
