// The build narrows this to the other icons whose names stand in the sources: see scripts/kit-plugin.ts.
export * from 'ionicons/icons';
