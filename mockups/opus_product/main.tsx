/*
 * Mounts a four-step page for setting up a product and picks what to show from state.view. The
 * render function turns that view into an index through VIEWS and uses it for the side bar, the
 * title and the footers. Presses travel the other way: goTo and save change the view, and the
 * shared Button then calls redraw. The first three screens stay mounted while hidden, whereas the
 * stock screen exists only while its view is on.
 */
import '@fontsource-variable/plus-jakarta-sans/index.css';
import { Button, Primary } from '../shared/controls.tsx';
import { Footer, Screen, SideBar, saveState, TopBar } from '../shared/frame.tsx';
import { mount } from '../shared/page.tsx';
import { save, setView, state, type View } from './state.ts';
import { About, OpeningStock, Price, Units } from './steps.tsx';
import './page.css';

/**
 * The order must match STEPS entry for entry, since one index serves both: 'uom' sits at 2 and so
 * gets the title 'Ways to sell'.
 */
const VIEWS: View[] = ['step1', 'step2', 'uom', 'step3'];

const STEPS = [
  {
    name: 'About the product',
    short: 'Product',
    line: 'Photo, name and details',
    title: 'About product',
    next: 'Next',
  },
  { name: 'Set the price', short: 'Price', line: 'What you charge', title: 'Price', next: 'Next' },
  {
    name: 'Ways to sell',
    short: 'Units',
    line: 'Cartons, boxes and order rules',
    title: 'Ways to sell',
    next: 'Continue',
  },
  { name: 'Opening stock', short: 'Stock', line: 'What you have now', title: 'Opening stock' },
].map((step, index) => ({ ...step, onPress: () => goTo(index) }));

/**
 * STEPS can refer to this const before its declaration because its handlers read it only when
 * pressed. An index outside VIEWS falls back to the first step, so going back from index 0 asks
 * for -1 and stays put.
 */
const goTo = (index: number): void => setView(VIEWS[index] ?? 'step1');

mount(() => {
  const { view } = state;
  const at = VIEWS.indexOf(view);
  const back = () => goTo(at - 1);
  // The units step moves on through save, which keeps the view where it is while a bulk row is
  // invalid.
  const next = view === 'uom' ? save : () => goTo(at + 1);
  return (
    <div className="page">
      <div className="columns">
        <SideBar subtitle="Four guided stages" steps={STEPS} current={at}>
          <Button>Cancel and go back</Button>
        </SideBar>
        <div className="content">
          <TopBar
            title={`Step ${at + 1} of 4: ${STEPS[at]?.title}`}
            next={STEPS[at]?.next}
            onBack={back}
            onNext={next}
          />
          <main>
            <Screen shown={view === 'step1'}>
              <About />
            </Screen>
            <Screen shown={view === 'step2'}>
              <Price />
            </Screen>
            <Screen shown={view === 'uom'}>
              <Units />
            </Screen>
            {view === 'step3' && (
              <Screen shown>
                <OpeningStock />
              </Screen>
            )}
          </main>
          {at < 2 && (
            <Footer>
              {at > 0 && <Button onPress={back}>Back</Button>}
              <Primary onPress={next}>Next: {STEPS[at + 1]?.title}</Primary>
            </Footer>
          )}
          {view === 'uom' && (
            <Footer
              title={state.isRefused ? 'Fix the bulk price rows in red' : saveState(state.dirty)}
              line="Save when you're ready."
            >
              <Button onPress={back}>Back</Button>
              <Primary onPress={save}>Save and continue</Primary>
            </Footer>
          )}
        </div>
      </div>
    </div>
  );
});
