// The build narrows this to the icons that the sign-in may need: see scripts/kit-plugin.ts.
export * from 'ionicons/icons';
