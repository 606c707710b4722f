// The stand-in's program: what `electron <app folder>` is to the real one.
import { createRequire, registerHooks } from 'node:module';
import { join } from 'node:path';
import { app, manifest } from './app.ts';
import { obeyControls } from './controls.ts';
import { applySessionRules } from './session.ts';
import { settings } from './settings.ts';

const standIn = import.meta.resolve('./electron.ts');
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron' ? { url: standIn, shortCircuit: true } : next(specifier, context),
});

Object.assign(process, { resourcesPath: settings.appFolder });
createRequire(import.meta.url)(join(settings.appFolder, manifest.main));

if (settings.isControlled) obeyControls();
process.on('SIGINT', () => app.exit()).on('SIGTERM', () => app.exit());
process.on('disconnect', () => app.exit());

// The host logs what nobody catches and runs on, which would hide a Chromium that can't start.
app.start(applySessionRules).catch((error) => {
  console.error(error);
  process.exit(1);
});
