export { MigrationWaitingScreen as default } from '#features/outlets/migration-waiting-screen.tsx';
