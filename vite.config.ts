import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'
import { contentPolicy } from './tools/page/contentPolicy.ts'
import { licences } from './tools/page/licences.ts'
import { startFiles } from './tools/page/startFiles.ts'
import { planetIcon } from './tools/page/planetIcon.ts'
import { serviceWorker } from './tools/page/serviceWorker.ts'
import { webManifest } from './tools/page/webManifest.ts'
import { soundFiles } from './tools/sounds/soundFiles.ts'

/** `--mode web` builds the plain web page; every other build is for the shells. */
export default defineConfig(({ command, mode }) => {
  // Programs that run the build may have another one set, and would get React's slow form.
  if (command === 'build') process.env.NODE_ENV = 'production'
  return {
    plugins: [
      react(),
      soundFiles(),
      contentPolicy(),
      planetIcon(),
      serviceWorker(),
      startFiles(),
      webManifest(),
      licences(),
    ],
    base: './', // the same build runs in a plain page and under a native shell's own scheme
    resolve: { tsconfigPaths: true },
    define: { __WEB_SHELL__: JSON.stringify(mode === 'web') },
    worker: { format: 'es' },
    optimizeDeps: { exclude: ['@sherpaw/asr'] }, // it finds its program beside its own files
    build: {
      target: 'es2023',
      sourcemap: true,
      license: { fileName: 'licences/libraries.md' },
      outDir: mode === 'web' ? 'dist-web' : 'dist',
    },
    test: {
      pool: 'threads', // each file gets modules of its own: shared ones are faster, but fail by the order of the files
      testTimeout: 90_000, // a busy machine is no failure
      expect: { poll: { timeout: 15_000 } },
      setupFiles: ['./src/core/testing/patience.ts'],
      silent: 'passed-only', // the log writes to the console
      // What it writes as a test ends may come too late for the report. That is no failure.
      onUnhandledError: ({ name, message }) =>
        name !== 'EnvironmentTeardownError' || !message.includes('onUserConsoleLog'),
      css: { include: /\?raw/ }, // style sheets are empty in tests, except where a test reads one as text
      projects: [
        {
          extends: true,
          test: {
            name: 'node',
            include: ['{src,soak,tools,devshell}/**/*.test.ts'],
            exclude: ['src/**/*.space.test.ts'],
            environment: 'node',
          },
        },
        { extends: true, test: { name: 'dom', include: ['src/**/*.test.tsx'], environment: 'happy-dom' } },
        {
          extends: true,
          test: {
            name: 'space', // against a real XMPP server
            include: ['{src,space}/**/*.space.test.ts'],
            environment: 'happy-dom',
            environmentOptions: { happyDOM: { settings: { fetch: { disableSameOriginPolicy: true } } } },
            globalSetup: './space/forUnitTests.ts',
            setupFiles: ['./space/webSocket.ts'],
          },
        },
      ],
    },
  }
})
