/*
 * Builds the kimi_product wizard page and mounts it. The render callback takes the current view
 * from the state module, looks up its step and texts, and draws the side bar, top bar, progress
 * and the matching screen. Buttons in the bars go through topBack, topNext and saveUom, which hold
 * the rules for moving on, while the review bar and the side bar steps jump straight to a view
 * with go.
 */
import '@fontsource-variable/plus-jakarta-sans/index.css';
import { Button, Chip, Primary } from '../shared/controls.tsx';
import { Footer, Progress, Screen, SideBar, saveState, TopBar } from '../shared/frame.tsx';
import { mount } from '../shared/page.tsx';
import { Details, Pricing, Stock, Units } from './screens.tsx';
import { go, leaveWizard, saveUom, state, topBack, topNext, type View } from './state.ts';
import './page.css';

/**
 * Keyed by view and listed in the order the review bar shows its chips. Both pricing and uom have
 * step 1, so the side bar and the progress do not move while packs are set up.
 */
const SCREENS = {
  details: {
    step: 0,
    jump: 'Step 1 · About',
    title: 'Step 1: About product',
    progress: 'About the product',
    next: 'Next',
  },
  pricing: { step: 1, jump: 'Step 2 · Pricing', title: 'Step 2: Pricing', progress: 'Pricing', next: 'Continue' },
  uom: {
    step: 1,
    jump: 'Packs & units',
    title: 'Step 2: Packs & units',
    progress: 'Pricing — packs & units',
    next: 'Save',
  },
  stock: { step: 2, jump: 'Step 3 · Stock', title: 'Step 3: Stock', progress: 'How many you have', next: 'Finish' },
};

/**
 * The order must match the step numbers in SCREENS, since the side bar gets that number as its
 * current step.
 */
const STEPS = [
  { name: 'About the product', line: 'Photo, name, description and details', onPress: () => go('details') },
  { name: 'Pricing', line: 'Selling price, cost and packs', onPress: () => go('pricing') },
  { name: 'How many you have', line: 'What is on your shelf now', onPress: () => go('stock') },
];

/**
 * Object.entries gives its keys as plain strings, hence the cast; it holds because the keys of
 * SCREENS are the views.
 */
const ReviewBar = () => (
  <nav className="review">
    <b>kimi_product</b>
    <span className="remark">
      Concept mock — pricing moved off Step 1 onto its own screen; packs & units optional behind one calm entry point.
    </span>
    {Object.entries(SCREENS).map(([view, { jump }]) => (
      <Chip key={view} on={state.view === view} onPress={() => go(view as View)}>
        {jump}
      </Chip>
    ))}
  </nav>
);

// Stock is mounted only while its view is open, so the counts kept in its local state start empty
// on each visit. It also has no footer, as its screen ends with its own buttons.
mount(() => {
  const { view } = state;
  // Steps count from zero, so the progress adds one: with three steps and rounding down it shows
  // 33, 66 and 100 percent.
  const { step, title, progress, next } = SCREENS[view];
  return (
    <div className="page">
      <ReviewBar />
      <div className="columns">
        <SideBar steps={STEPS} current={step}>
          <Button onPress={leaveWizard}>Cancel & Go Back</Button>
        </SideBar>
        <div className="content">
          <TopBar title={title} next={next} onBack={topBack} onNext={topNext} />
          <Progress percent={Math.floor(((step + 1) * 100) / 3)} text={`Step ${step + 1} of 3: ${progress}`} />
          <main>
            <Screen shown={view === 'details'}>
              <Details />
            </Screen>
            <Screen shown={view === 'pricing'}>
              <Pricing />
            </Screen>
            <Screen shown={view === 'uom'} wide>
              <Units />
            </Screen>
            {view === 'stock' && (
              <Screen shown>
                <Stock />
              </Screen>
            )}
          </main>
          {view === 'uom' ? (
            <Footer title={saveState(state.dirty)} line="Save when you're ready.">
              <Button onPress={topBack}>Cancel</Button>
              <Primary onPress={saveUom}>Save units</Primary>
            </Footer>
          ) : (
            view !== 'stock' && (
              <Footer>
                <Button onPress={topBack}>Back</Button>
                <Primary onPress={topNext}>{next}</Primary>
              </Footer>
            )
          )}
        </div>
      </div>
    </div>
  );
});
