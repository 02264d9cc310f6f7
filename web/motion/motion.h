// "activity.cgi": when something moved in front of the cameras, from what the stored pictures tell.
#pragma once

// Adds the function to the web server.
void activity_cgi_add();
