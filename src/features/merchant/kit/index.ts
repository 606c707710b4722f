// What the workspace's screens add to the app's kit. Start a screen with `MerchantPage` or `MerchantOutletPage`.
export * from '../shell/nav-items.ts';
export * from '../shell/shell-context.ts';
export * from './illustrations.tsx';
export * from './merchant-page.tsx';
export * from './pieces.tsx';
export * from './record-browser.tsx';
export * from './theme.ts';
