export { apkUpdateService } from './apk-update-service.ts';
export { nativeUpdateCoordinator } from './coordinator.ts';
