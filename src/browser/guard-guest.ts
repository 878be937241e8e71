import type { Page } from "../platform/browser/pages.ts";
import type { GuestPage } from "../platform/guests/guest-page.ts";
import { isBrowsable, POPUP_WINDOW } from "./guest-policy.ts";

/** Keeps a page of an outside site, and the windows that it opens, to the addresses it may go to. */
export function guardGuest(
  guest: GuestPage,
  mayNavigate: (address: string) => boolean,
  /** Whether the page itself may be left though its scripts object. */
  mayLeave: () => boolean | Promise<boolean> = () => true,
) {
  const guard = (page: Page) => {
    page.rules = {
      mayNavigate,
      mayLeave: page === guest.page ? mayLeave : () => true,
      wantsWindow() {}, // it had no address that a window may show
      popup: (address) =>
        isBrowsable(address) && mayNavigate(address)
          ? guest.popupOf(POPUP_WINDOW, (window) => {
              guard(window.page);
              page.once("destroyed", () => void window.destroy());
            })
          : undefined,
    };
  };
  guard(guest.page);
}
