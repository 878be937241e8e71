/** What graphics that are code find on their page: the timeline that plays them. */
import { gsap } from "gsap";

Object.assign(window, { gsap, tl: gsap.timeline({ paused: true }) });
