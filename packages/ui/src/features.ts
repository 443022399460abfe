// Every feature that puts something into the page, a line each. Their heavy parts load on first use.
import './library/reading/register.ts';
import './frame/history/register.ts';
import './phone/frame/register.ts';
import './settings/register.ts';
import './frame/guest-keys/register.ts';
import './text/math-typing/register.ts';
import './library/cards/register.ts';
import './library/source-view/register.ts';
import './library/map/register.ts';
import './library/inspector/register.ts';
import './library/pdf/register.ts';
import './library/documents/register.ts';
import './library/image-viewer/register.ts';
import './library/sources/register.ts';
import './library/shelf/register.ts';
import './library/set-views/register.ts';
import './frame/updates/register.ts';
